/** A line of `.env` is a box's only while it stands there once, exactly as it was written. Any other is the user's. */
import { isRecord } from '../../../shared/record.ts';
import { parseEnv } from '../../engine-files/index.ts';
import { digest } from '../../shared-files/index.ts';
import { check, isDigest, isSafeKey } from '../wire/fields.ts';
import type { SecretOwner } from './types.ts';

export interface SecretConsumer {
  name: string;
  secretEnv: readonly string[];
}

export interface SecretPlan {
  env: string;
  owners: SecretOwner[];
}

const FAILED = 'mcp-config-failed';
const VARIABLE = /^[A-Za-z_]\w*$/;
const ESCAPES: Record<string, string> = { '\n': '\\n', '\r': '\\r', '"': '\\"', '\\': '\\\\' };
const LITERAL_ASSIGNMENT = /^(?:export\s+)?[A-Za-z_]\w*\s*=\s*(?:"[^\\"$]*"|'[^\\'$]*'|[^\\"'$#]*)(?:\s+#.*)?$/;

const linesOf = (env: string): string[] => env.match(/[^\n]*\n|[^\n]+/g) ?? [];

export const isVariableName = (name: string) => VARIABLE.test(name) && isSafeKey(name);

/** The variable that a line defines. */
const keyOf = (line: string) => /^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=/.exec(line)?.[1];

/** The records whose lines are still as they were written. Throws "mcp-config-failed" for a damaged record. */
export function provenOwners(env: string, owners: readonly SecretOwner[] = []): SecretOwner[] {
  check(Array.isArray(owners) && owners.every(isOwnerRecord), FAILED);
  check(new Set(owners.map(({ variable }) => variable)).size === owners.length, FAILED);
  const lines = linesOf(env);
  return owners.filter(({ variable, lineHash }) => {
    const [line, ...others] = lines.filter((it) => keyOf(it) === variable);
    return others.length === 0 && digest(line) === lineHash;
  });
}

function isOwnerRecord(owner: unknown): boolean {
  return (
    isRecord(owner) && typeof owner.variable === 'string' && Array.isArray(owner.consumers) && isDigest(owner.lineHash)
  );
}

/** The names of the consumers that need a variable which the user defines. */
export function unownedSecretConsumers(
  env: string,
  owners: readonly SecretOwner[],
  consumers: readonly SecretConsumer[],
): string[] {
  const usersOwn = new Set(linesOf(env).map(keyOf));
  for (const { variable } of provenOwners(env, owners)) usersOwn.delete(variable);
  return consumers.filter(({ secretEnv }) => secretEnv.some((it) => usersOwn.has(it))).map(({ name }) => name);
}

/**
 * The text with a line for each variable that the consumers need, and without the owners' other lines. Without
 * `values`, the lines must be there from this revision. Throws "mcp-config-conflict" where a line of the user's is in
 * the way, and "mcp-config-failed" for what can't be written.
 */
export function planSecrets(
  env: string,
  recorded: readonly SecretOwner[],
  consumers: readonly SecretConsumer[],
  boxSerialNumber: string,
  revision: string,
  values?: Readonly<Record<string, string>>,
): SecretPlan {
  const wanted = new Set(consumers.flatMap(({ secretEnv }) => secretEnv));
  check([...wanted].every(isVariableName), FAILED);
  const old = new Map(provenOwners(env, recorded).map((owner) => [owner.variable, owner]));
  const isWithdrawn = (variable = '') => old.has(variable) && !wanted.has(variable);
  const lines = linesOf(env).filter((line) => !isWithdrawn(keyOf(line)));

  const owners = [...wanted].map((variable) => {
    const owner = old.get(variable);
    let at = lines.findIndex((line) => keyOf(line) === variable);
    check(at < 0 || owner, 'mcp-config-conflict');
    if (values) {
      if (at < 0) at = nextLine(lines);
      lines[at] = secretLine(variable, values[variable]);
    } else check(owner?.boxSerialNumber === boxSerialNumber && owner.revision === revision, FAILED);
    const names = consumers.filter(({ secretEnv }) => secretEnv.includes(variable)).map(({ name }) => name);
    return {
      variable,
      boxSerialNumber,
      revision,
      consumers: [...new Set(names)].sort(),
      lineHash: digest(lines[at] ?? ''),
    };
  });

  // A quote that somebody left open above would swallow what is written here.
  const read = parseEnv(lines.join(''), {});
  check(!values || [...wanted].every((variable) => read[variable] === values[variable]), FAILED);
  return { env: lines.join(''), owners };
}

/** One line whatever the value holds, since the owner is known by it. Engines read back exactly the value. */
function secretLine(variable: string, value: unknown): string {
  check(typeof value === 'string' && !value.includes('\0'), FAILED);
  const escaped = value.replace(/[\n\r"\\]/g, (mark) => ESCAPES[mark] ?? mark);
  // No quote stops "${" from being filled in, but a variable without a name gives its default. A backslash before the
  // closing quote would take the quote with it, however it is escaped.
  const guarded = escaped.replaceAll('${', () => `\${:-$}{`) + (value.endsWith('\\') ? `\${:-}` : '');
  return `${variable}="${guarded}"\n`;
}

/** Ends the last line, and answers the index after it. */
function nextLine(lines: string[]): number {
  if (lines.at(-1)?.endsWith('\n') === false) lines.push(`${lines.pop()}\n`);
  return lines.length;
}

/** True only where it is beyond doubt that this text gives the variable a value of its own. */
export function hasIndependentSecretDefinition(env: string, variable: string): boolean {
  const statements = env
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('#'));
  const isPlain = !env.includes('\0') && statements.every((line) => LITERAL_ASSIGNMENT.test(line));
  return isPlain && statements.filter((line) => keyOf(line) === variable).length === 1;
}
