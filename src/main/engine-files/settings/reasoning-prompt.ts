/** The instruction to think in Chinese: put into the system prompt, and taken out again without a trace. */
import { digest, isMapping, openYaml, parseJson, type YamlSession } from '../../shared-files/index.ts';

export const instruction = '【语言】用户用中文提问时，你的思考过程必须使用简体中文。';
const promptKey = 'system_prompt';
const ownerKey = 'desktop_chinese_system_prompt_owner';
const PROMPT = ['agent', promptKey];
const OWNER = ['agent', ownerKey];

type Prompt = string | string[] | null | undefined;

/** The marker's proof that the application added the instruction, and what it takes to undo that. */
interface Ownership {
  digest: string;
  original: 'missing' | 'null' | 'text' | 'list';
  separator: string;
}

/**
 * The text of a `config.yaml` with the instruction applied or removed. Throws "mapping" or "prompt" for settings of
 * another shape, and "ownership" for a prompt that somebody has edited since and that still holds the instruction.
 */
export function project(text: string, binding: string, enabled: boolean): string {
  const config = openYaml(text);
  if (!isMapping(config.get([])) || !isMapping(config.get(['agent']) ?? {})) throw new Error('mapping');
  const prompt = config.get(PROMPT);
  if (!isPrompt(prompt)) throw new Error('prompt');

  const marker = config.get(OWNER);
  if (marker !== undefined) {
    const ownership = readOwnership(marker, binding);
    if (isStillOwned(prompt, ownership)) {
      if (!enabled) withdraw(config, prompt, ownership);
      return config.text();
    }
    if (holdsInstruction(prompt)) throw new Error('ownership');
    config.remove(OWNER);
  }
  if (enabled && !holdsInstruction(prompt)) apply(config, prompt, binding);
  return config.text();
}

function readOwnership(raw: unknown, binding: string): Ownership {
  const items = typeof raw === 'string' ? parseJson(raw) : undefined;
  if (!Array.isArray(items) || items.length !== 6) throw new Error('ownership');
  const [version, owner, state, digest, original, separator] = items;
  const isOurs = version === 1 && owner === binding && state === 'owned';
  const isWhole =
    typeof digest === 'string' &&
    /^[0-9a-f]{64}$/.test(digest) &&
    ['missing', 'null', 'text', 'list'].includes(original) &&
    ['', '\n\n'].includes(separator);
  if (!isOurs || !isWhole) throw new Error('ownership');
  return { digest, original, separator };
}

function apply(config: YamlSession, prompt: Prompt, binding: string): void {
  const separator = typeof prompt === 'string' && /[^\n]$/.test(prompt) ? '\n\n' : '';
  const next = Array.isArray(prompt) ? [...prompt, instruction] : (prompt ?? '') + separator + instruction;
  const marker = JSON.stringify([1, binding, 'owned', digestOf(next), kindOf(prompt), separator]);
  // The marker has no room to say that the bare header was the user's. Its place says so: it then stands first.
  if (config.get(['agent']) === null) config.set(OWNER, marker);
  config.set(PROMPT, next);
  config.set(OWNER, marker);
}

function withdraw(config: YamlSession, prompt: string | string[], { original, separator }: Ownership): void {
  const fields = Object.keys(config.get(['agent']) as object);
  const own = prompt.slice(0, original === 'list' ? -1 : -(separator + instruction).length);
  config.set(PROMPT, original === 'missing' ? undefined : original === 'null' ? null : own);
  config.remove(OWNER);
  if (original === 'missing' && fields.length === 2 && !config.isInline(['agent'])) {
    config.set(['agent'], fields[0] === ownerKey ? null : undefined);
  }
}

function isStillOwned(prompt: Prompt, { digest, original, separator }: Ownership): prompt is string | string[] {
  const hasOwnEnd =
    original === 'list'
      ? Array.isArray(prompt) && prompt.at(-1) === instruction
      : typeof prompt === 'string' && prompt.endsWith(separator + instruction);
  return hasOwnEnd && digestOf(prompt) === digest;
}

function holdsInstruction(prompt: Prompt): boolean {
  const pieces = Array.isArray(prompt) ? prompt : (prompt ?? '').split('\n');
  return pieces.some((piece) => piece.trim() === instruction);
}

function isPrompt(value: unknown): value is Prompt {
  return [value ?? ''].flat().every((piece) => typeof piece === 'string');
}

function kindOf(prompt: Prompt): Ownership['original'] {
  if (prompt === undefined) return 'missing';
  if (prompt === null) return 'null';
  return Array.isArray(prompt) ? 'list' : 'text';
}

const digestOf = (prompt: Prompt) => digest(JSON.stringify(prompt ?? null));
