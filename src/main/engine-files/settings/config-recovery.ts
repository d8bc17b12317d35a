/** Repairs the one known breakage of `config.yaml`: a quoted `excluded_providers` with the old value's lines below it. */
import { lstatSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { createFileOnce } from '../../roots/index.ts';
import {
  digest,
  fileBytes,
  parseYaml,
  publishIfUnchanged,
  sameImage,
  settledBytes,
  sharedText,
  valueAt,
} from '../../shared-files/index.ts';

type ConfigRecovery = { status: 'unchanged' | 'refused' } | { status: 'recovered'; backupPath: string };

const REFUSED: ConfigRecovery = { status: 'refused' };
const HEADER = /^model_catalog:[ \t]*(?:#.*)?\r?\n?$/;
const DOUBLED = /^( {2}excluded_providers:[ \t]*)(?:"(?:[^"\\\n]|\\.)*"|'(?:[^'\n]|'')*')([ \t]*(?:#.*)?\r?\n?)$/;
const CONTINUATION = /^( {3,})[\w,.-]+(?: +[\w,.-]+)*(?:[ \t]+(#.*)|[ \t]*)(\r?\n?)$/;

/** Leaves a file that reads alone, and one that is broken in any other way too. A repair keeps a backup. */
export function recoverConfigYaml(file: string): ConfigRecovery {
  try {
    const bytes = settledBytes(file);
    if (!bytes || documentOf(Buffer.from(bytes).toString()) !== undefined) return { status: 'unchanged' };
    const text = sharedText(bytes, file);
    const repaired = lstatSync(file).isFile() ? recoveryCandidate(text) : undefined;
    if (repaired === undefined) return REFUSED;

    const backupPath = `${file}.bak-i353-${digest(bytes)}`;
    createFileOnce(backupPath, text);
    if (!lstatSync(backupPath).isFile() || !sameImage(fileBytes(backupPath), bytes)) return REFUSED;
    return publishIfUnchanged(file, bytes, repaired) ? { status: 'recovered', backupPath } : REFUSED;
  } catch {
    // Whatever it was, the file is as before, and the audit tells the user what is wrong with it.
    return REFUSED;
  }
}

/** The text without the doubled lines; nothing unless they held the very same value, so that nothing is lost. */
function recoveryCandidate(text: string): string | undefined {
  const lines = text.split(/(?<=\n)/);
  const headers = lines.flatMap((line, at) => (HEADER.test(line) ? at : []));
  if (headers.length !== 1) return undefined;
  const first = (headers[0] as number) + 1;
  const behind = lines.findIndex((line, at) => at >= first && /^[^\s#]/.test(line));
  const end = behind < 0 ? lines.length : behind;
  const doubled = lines.flatMap((line, at) => (at >= first && at < end && DOUBLED.test(line) ? at : []));
  // A second such line is a repeated key, which no reading gets past.
  if (doubled.length !== 1) return undefined;

  const at = doubled[0] as number;
  const repaired = [...lines];
  for (let next = at + 1; next < end; next += 1) {
    const line = lines[next] as string;
    if (/^\s*(#|$)/.test(line)) continue;
    if (!/^[ \t]{3}/.test(line)) break;
    const [, indent, comment, ending] = CONTINUATION.exec(line) ?? [];
    if (!indent) return undefined;
    repaired[next] = comment ? indent + comment + ending : '';
  }
  const unquoted = lines.with(at, (lines[at] as string).replace(DOUBLED, '$1$2'));
  const [old, mended] = [documentOf(unquoted.join(''), false), documentOf(repaired.join(''), false)];
  const holdsText = typeof valueAt(mended, ['model_catalog', 'excluded_providers']) === 'string';
  return holdsText && isDeepStrictEqual(old, mended) ? repaired.join('') : undefined;
}

function documentOf(text: string, repeatedKeys = true): unknown {
  try {
    return parseYaml(text, { repeatedKeys }).value;
  } catch {
    // That it can't be read is the answer.
    return undefined;
  }
}
