import { supportsToolOutcome } from '../../../shared/chat/tool-outcome.ts';
import type { IconName } from '../../ui/index.ts';
import type { ToolCallMessage, ToolResultMessage } from '../rows/index.ts';
import type { ToolRow } from './layout.ts';

/** A tool call and what came of it. */
export interface ToolStep {
  readonly call: ToolCallMessage;
  readonly result?: ToolResultMessage;
}

export type StepState = 'running' | 'failed' | 'returned' | 'unknown';

/** What each tool does in the user's words: a text below `chat.execution.action`, and its icon. */
const actions: Record<string, [action: string, icon: IconName]> = {
  skill_view: ['skillLoad', 'book'],
  skills_list: ['skillList', 'book'],
  read_file: ['read', 'file'],
  write_file: ['write', 'edit'],
  patch: ['patch', 'edit'],
  list_files: ['list', 'folder'],
  search_files: ['searchFiles', 'search'],
  web_search: ['search', 'search'],
  web_extract: ['extract', 'globe'],
  browser_navigate: ['navigate', 'globe'],
  browser_snapshot: ['snapshot', 'globe'],
  browser_click: ['click', 'globe'],
  browser_type: ['type', 'globe'],
  browser_press: ['press', 'globe'],
  browser_scroll: ['scroll', 'globe'],
  browser_back: ['back', 'globe'],
  browser_get_images: ['images', 'image'],
  browser_dialog: ['dialog', 'globe'],
  browser_console: ['console', 'globe'],
  browser_vision: ['screenshot', 'image'],
  vision_analyze: ['vision', 'image'],
  terminal: ['terminal', 'terminal'],
};

/** Calls with their results, in the order in which either was first heard of. */
export function pairToolSteps(rows: readonly ToolRow[]): ToolStep[] {
  const steps = new Map<string, ToolStep>();
  for (const row of rows) {
    const key = row.callId || row.id;
    const known = steps.get(key);
    if (row.kind === 'tool_call') steps.set(key, { ...known, call: row });
    else steps.set(key, { call: known?.call ?? callOf(row), result: row });
  }
  return [...steps.values()];
}

/** Stands for the call of a result that came alone. */
function callOf({ id, callId, name }: ToolResultMessage): ToolCallMessage {
  return { id: `orphan-${id}`, kind: 'tool_call', role: 'agent', callId, name, args: '' };
}

/** What the step does, and its icon. A tool that isn't known goes by its own name. */
export function stepAction({ call }: ToolStep, t: (key: string) => string): { action: string; icon: IconName } {
  const known = Object.hasOwn(actions, call.name) ? actions[call.name] : undefined;
  return known
    ? { action: t(`chat.execution.action.${known[0]}`), icon: known[1] }
    : { action: safeText(call.name) || t('chat.execution.result'), icon: 'wrench' };
}

/** What the step works on. Only what its tool is known to say there: a command line could hold anything. */
export function stepTarget({ call }: ToolStep): string {
  if (call.displayTarget) return safeText(call.displayTarget);
  const { query, pattern, url } = recordOf(call.args);
  return safeText(query ?? pattern ?? url);
}

export function stepState({ call, result }: ToolStep): StepState {
  if (call.status === 'failed' || call.outcome === 'failed' || result?.outcome === 'failed') return 'failed';
  if (result || call.status === 'completed') return 'returned';
  return call.status === 'running' && !call.observationEnded ? 'running' : 'unknown';
}

/** Why the step has no good end, as a text below `chat.execution`. */
export function stepReason(step: ToolStep): string | undefined {
  const { call, result } = step;
  if (stepState(step) !== 'failed') return call.observationEnded && !result ? 'observationEnded' : undefined;
  const { error } = recordOf(result?.content ?? '');
  if (typeof error === 'string' && supportsToolOutcome(call.name)) {
    if (/ENOENT|file not found/i.test(error)) return 'reason.missing';
    if (/timeout|timed out/i.test(error)) return 'reason.timeout';
    if (call.name.startsWith('browser_')) return 'reason.browser';
  }
  return 'reason.failed';
}

const LONGEST_RECORD = 8192;

/** The fields of a JSON text; none when it is a text for display, cut short, or too long to be worth reading. */
function recordOf(text: string): Record<string, unknown> {
  if (text.length > LONGEST_RECORD || !text.startsWith('{')) return {};
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: these could rearrange the text around them.
const CONTROLS = /[\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]/g;
const LONGEST_LABEL = 120;

/** A tool's text for a label: one short line that carries no credential and no whole address. */
export function safeText(value: unknown): string {
  if (typeof value !== 'string') return '';
  const text = value
    .slice(0, 512)
    .replace(CONTROLS, ' ')
    .replace(/https?:\/\/\S+/gi, hostOf)
    .replace(/\bbearer\s+\S+/gi, 'Bearer …')
    .replace(/\b(api[_-]?key|token|password|secret)\s*[:=]\s*\S+/gi, '$1=…')
    .replace(/\bsk-[\w-]+/g, '…')
    .trim();
  return text.length > LONGEST_LABEL || value.length > 512
    ? `${text.slice(0, LONGEST_LABEL - 1).replace(/[\ud800-\udbff]$/, '')}…`
    : text;
}

function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : '';
}
