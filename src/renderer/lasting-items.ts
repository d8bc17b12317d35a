/**
 * Items of the page's storage that must not be lost. Alone it reaches the disk only seconds after a write, so the main
 * process keeps them, too.
 */
import { removeItem, writeItem } from './storage.ts';

let restored: Promise<void> | undefined;

/** To be awaited before the first item is read: after a kill the page's storage may be older than what was kept. */
export function restoreLastingItems(): Promise<void> {
  restored ??= restore().catch((error) => {
    restored = undefined;
    console.error('[lasting-items] not restored', error);
  });
  return restored;
}

async function restore(): Promise<void> {
  for (const [key, value] of Object.entries((await window.ostrelAPI.keptPageItems()) ?? {})) {
    if (value === null) removeItem(key);
    else writeItem(key, value);
  }
}

/** The page reads it at once. It outlives a kill when this resolves; changes are kept in the order of the calls. */
export async function keepLastingItem(key: string, value: string | null): Promise<void> {
  const kept = window.ostrelAPI.keepPageItem(key, value);
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } finally {
    await kept;
  }
}
