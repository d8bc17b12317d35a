/**
 * The main process keeps what was sent. Until it has, the browser does: that writes its storage also when the main
 * process was killed before it had read a word.
 */
import type { KeptMessage, SentMessage } from '../../../shared/chat/sent-message.ts';
import { fieldsOf, jsonOf } from '../../../shared/record.ts';
import { readItem, removeItem, rootScopedKey, writeItem } from '../../storage.ts';

type Unread = Record<string, SentMessage>;

const keyNow = (): string => rootScopedKey('sent-unread');
const readUnread = (): Unread => fieldsOf(jsonOf(readItem(keyNow()))) as Unread;

function writeUnread(messages: Unread): void {
  if (Object.keys(messages).length > 0) writeItem(keyNow(), JSON.stringify(messages));
  else removeItem(keyNow());
}

function forget(ids: readonly string[]): void {
  writeUnread(Object.fromEntries(Object.entries(readUnread()).filter(([id]) => !ids.includes(id))));
}

export async function keepMessage(message: SentMessage): Promise<void> {
  const { id } = message;
  writeUnread({ ...readUnread(), [id]: message });
  await window.ostrelAPI.keepMessage(message);
  // Its words may have changed since.
  if (JSON.stringify(readUnread()[id]) === JSON.stringify(message)) forget([id]);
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
