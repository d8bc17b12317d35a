/**
 * The main process keeps what was sent. Until it has, the browser does: that writes its storage also when the main
 * process was killed before it had read a word.
 */
import type { KeptMessage, SentMessage, UnreadMessage } from '../../../shared/chat/sent-message.ts';
import { enginePlaceOf, type PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { fieldsOf, jsonOf } from '../../../shared/record.ts';
import { readItem, removeItem, rootScopedKey, writeItem } from '../../storage.ts';

type Unread = Record<string, UnreadMessage>;

/** Where the connected engine runs, once that is known. */
let engine: string | undefined;

const keyNow = (): string => rootScopedKey('sent-unread');
const readUnread = (): Unread => fieldsOf(jsonOf(readItem(keyNow()))) as Unread;

function writeUnread(messages: Unread): void {
  if (Object.keys(messages).length > 0) writeItem(keyNow(), JSON.stringify(messages));
  else removeItem(keyNow());
}

function forget(ids: readonly string[]): void {
  writeUnread(Object.fromEntries(Object.entries(readUnread()).filter(([id]) => !ids.includes(id))));
}

/** What is sent from now on goes there. */
export function noteEngine(config: PublicConnectionConfig): void {
  engine = enginePlaceOf(config);
}

export async function keepMessage(message: SentMessage): Promise<void> {
  const { id } = message;
  const unread = readUnread();
  const own = { ...message, engine: unread[id]?.engine ?? engine };
  writeUnread({ ...unread, [id]: own });
  await window.ostrelAPI.keepMessage(message);
  // Its words may have changed since.
  if (JSON.stringify(readUnread()[id]) === JSON.stringify(own)) forget([id]);
}

export function releaseMessages(ids: readonly string[]): Promise<void> {
  forget(ids);
  return window.ostrelAPI.releaseMessages(ids);
}

/** What pages that are gone sent to the present engine. */
export async function takeOverMessages(): Promise<KeptMessage[]> {
  const unread = Object.values(readUnread());
  const messages = await window.ostrelAPI.takeOverMessages(unread);
  forget(unread.map(({ id }) => id));
  return messages;
}
