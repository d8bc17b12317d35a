import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { moveInPlace, removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import type { ChatAttachment } from '../../shared/chat/attachment.ts';
import type { KeptMessage, MessagePlace, SentMessage } from '../../shared/chat/sent-message.ts';
import { fieldsOf, isRecord } from '../../shared/record.ts';
import { type ProcessMark, pidIsAlive } from '../processes/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { isMissing } from '../roots/index.ts';
import { parseJson, parseJsonObject } from '../shared-files/index.ts';

/** A message as it lies on the disk, with the engine that it was sent to and the Quorvel whose page sent it. */
export type StoredMessage = SentMessage & { engine: string; owner?: ProcessMark };

/** They belong to the data root in which they were sent, whoever signs in meanwhile. */
const folder = (): string => join(enginePaths.OSTREL_HOME, 'desktop-outbox');

const ID = /^[\w-]{1,128}$/;
const WORDS = '.json';
const FILES = '.files';
/** Half written, by the process that the name tells. */
const STAGED = /\.(\d+)\.tmp$/;

function fileOf(id: string, kind: typeof WORDS | typeof FILES): string {
  if (!ID.test(id)) throw new Error('message-id-invalid');
  return join(folder(), id + kind);
}

/**
 * A killed process leaves the whole file or none. It stands when this returns; the disk is only then told to hurry, for
 * a power cut, since the message is on its way and must not wait for that.
 */
function write(file: string, content: unknown): void {
  mkdirSync(folder(), { recursive: true, mode: 0o700 });
  const staged = `${file}.${process.pid}.tmp`;
  try {
    writeFileSync(staged, JSON.stringify(content), { mode: 0o600 });
    moveInPlace(staged, file);
  } catch (error) {
    rmSync(staged, { force: true });
    throw error;
  }
  void flush(file);
}

async function flush(file: string): Promise<void> {
  try {
    await using handle = await open(file, 'r+');
    await handle.datasync();
  } catch {
    // It was taken by the engine already, or the disk can't do it.
  }
}

export const writeMessage = (message: StoredMessage): void => write(fileOf(message.id, WORDS), message);
export const writeFiles = (id: string, files: readonly ChatAttachment[]): void => write(fileOf(id, FILES), files);

export function removeMessage(id: string): void {
  for (const kind of [WORDS, FILES] as const) removeWhenFree(fileOf(id, kind));
}

/** What is attached to them, also to those that are still on their way. */
export const attachedToMessages = (): ChatAttachment[] =>
  list()
    .filter((name) => name.endsWith(FILES))
    .flatMap((name) => filesIn(join(folder(), name)));

/** The messages, oldest first. What a killed process left of others goes. */
export function readMessages(): (StoredMessage & KeptMessage)[] {
  const names = list().filter((name) => !isBeingWritten(name));
  const ids = new Set(names.filter((name) => name.endsWith(WORDS)).map((name) => name.slice(0, -WORDS.length)));
  for (const name of names) {
    const isOwned = name.endsWith(WORDS) || (name.endsWith(FILES) && ids.has(name.slice(0, -FILES.length)));
    if (!isOwned) rmSync(join(folder(), name), { force: true });
  }
  return [...ids].flatMap(readMessage).sort((one, other) => one.sentAt - other.sentAt);
}

function isBeingWritten(name: string): boolean {
  const pid = Number(STAGED.exec(name)?.[1]);
  return pid > 0 && pid !== process.pid && pidIsAlive(pid);
}

function list(): string[] {
  try {
    return readdirSync(folder());
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

function readMessage(id: string): (StoredMessage & KeptMessage)[] {
  if (!ID.test(id)) return [];
  const message = parseJsonObject(textOf(fileOf(id, WORDS)));
  if (!message || !isMessage(message) || message.id !== id) return [];
  const { choices, owner, ...rest } = message;
  return [
    {
      ...rest,
      ...(isRecord(choices) && { choices }),
      ...(isMark(owner) && { owner }),
      attachments: filesIn(fileOf(id, FILES)),
    },
  ];
}

function filesIn(path: string): ChatAttachment[] {
  const files = parseJson(textOf(path));
  return Array.isArray(files) ? files.filter(isFile) : [];
}

/** One that can't be read keeps nobody from the others. */
function textOf(file: string): string | undefined {
  try {
    return textWhenFree(file);
  } catch (error) {
    if (!isMissing(error)) console.warn('[outbox] a message can’t be read', error);
    return undefined;
  }
}

function isMessage(value: object): value is StoredMessage {
  const { id, runId, profile, engine, text, sentAt, sessionId, prompt, place } = value as Record<string, unknown>;
  return (
    [id, runId, profile, engine, text].every((field) => typeof field === 'string') &&
    typeof sentAt === 'number' &&
    (sessionId === null || typeof sessionId === 'string') &&
    (prompt === undefined || typeof prompt === 'string') &&
    isPlace(place)
  );
}

function isPlace(value: unknown): value is MessagePlace {
  const { after, taken, known } = fieldsOf(value);
  return typeof after === 'number' && typeof taken === 'number' && Array.isArray(known);
}

function isMark(value: unknown): value is ProcessMark {
  const { pid, startTime } = fieldsOf(value);
  return typeof pid === 'number' && typeof startTime === 'number';
}

const isFile = (value: unknown): value is ChatAttachment =>
  isRecord(value) && typeof value.id === 'string' && typeof value.name === 'string';
