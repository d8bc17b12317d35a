/** Orders whose cancellation the service never confirmed: their code may still take money. */

import { keepLastingItem } from '../../lasting-items.ts';
import { rootScopedKey } from '../../storage.ts';

const KEPT = 50;
const key = () => rootScopedKey('quorvel.recharge.cancelUnconfirmed.v1');

function readMarks(): string[] | undefined {
  try {
    const marks: unknown = JSON.parse(localStorage.getItem(key()) ?? '[]');
    return Array.isArray(marks) ? marks.filter((mark) => typeof mark === 'string') : undefined;
  } catch {
    return undefined; // unreadable is not the same as none
  }
}

function writeMarks(marks: string[]): void {
  keepLastingItem(key(), JSON.stringify(marks.slice(-KEPT))).catch((error) =>
    console.error('[cancelUnconfirmed] 写入本地标记失败,取消未确认警告可能丢失:', error),
  );
}

export function markCancelUnconfirmed(orderId: string): void {
  const marks = readMarks() ?? [];
  if (!marks.includes(orderId)) writeMarks([...marks, orderId]);
}

/** For sure: what can't be read may be an order that somebody is paying. */
export const isKnownGivenUp = (orderId: string) => readMarks()?.includes(orderId) ?? false;

/** In doubt, yes. */
export const isCancelUnconfirmed = (orderId: string) => readMarks()?.includes(orderId) ?? true;

export function clearCancelUnconfirmed(orderId: string): void {
  const marks = readMarks();
  if (marks?.includes(orderId)) writeMarks(marks.filter((mark) => mark !== orderId));
}
