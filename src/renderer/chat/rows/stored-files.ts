import { type ChatAttachment, MAX_ATTACHMENTS_PER_MESSAGE } from '../../../shared/chat/attachment.ts';
import { unescapeXml } from '../../../shared/escape-xml.ts';
import type { StoredFiles } from '../../conversation/index.ts';

/** How either road names a file or a folder in a prompt, each on a line of its own. */
const REFERENCE = /^(?:@(file|folder):(?:(["'`])(.+)\2|(\S+))|\[Attached (file|folder): (.+)\])$/;
const BLOCK_START = /^<file name="([^"]*)" mime="([^"]*)">$/;
const BLOCK_END = '</file>';
/** The engine puts the time before the name of its own copy. */
const COPY_PREFIX = /^\d{16,}-/;

/** The files that stand before and after the words of a stored prompt; what stands among the words is the user's own. */
export function parseStoredFiles(prompt: string): StoredFiles | undefined {
  if (!/^(?:@file:|@folder:|\[Attached |<file )/m.test(prompt)) return undefined;
  const lines = prompt.split('\n');
  const before: ChatAttachment[] = [];
  const after: ChatAttachment[] = [];
  let [start, end] = [0, lines.length];
  for (; start < end; start++) {
    const file = referenceAt(lines, start);
    if (!file) break;
    before.push(file);
  }
  for (; end > start; end--) {
    const last = end - 1;
    const opening = lines[last] === BLOCK_END ? openingBefore(lines, last) : -1;
    const file = opening === -1 ? referenceAt(lines, last) : textFile(lines, opening, last);
    if (file) after.push(file);
    else if (lines[last] !== '') break;
    if (opening !== -1) end = opening + 1;
  }
  const files = [...before, ...after.reverse()];
  if (files.length === 0 || files.length > MAX_ATTACHMENTS_PER_MESSAGE) return undefined;
  return { caption: lines.slice(start, end).join('\n').trim(), files };
}

function referenceAt(lines: readonly string[], index: number): ChatAttachment | undefined {
  const found = REFERENCE.exec(lines[index] ?? '');
  if (!found) return undefined;
  const path = found[3] ?? found[4] ?? found[6] ?? '';
  const name = (path.split(/[\\/]/).findLast(Boolean) ?? path).replace(COPY_PREFIX, '');
  const kind = (found[1] ?? found[5]) === 'folder' ? 'folder-ref' : 'path-ref';
  return { id: `file-${index}`, kind, name, mime: '', size: 0, path };
}

function openingBefore(lines: readonly string[], end: number): number {
  let index = end - 1;
  while (index >= 0 && !BLOCK_START.test(lines[index] ?? '')) index--;
  return index;
}

function textFile(lines: readonly string[], opening: number, end: number): ChatAttachment {
  const [, name = '', mime = ''] = BLOCK_START.exec(lines[opening] ?? '') ?? [];
  const text = lines.slice(opening + 1, end).join('\n');
  return { id: `file-${opening}`, kind: 'text-file', name: unescapeXml(name), mime, size: 0, text };
}
