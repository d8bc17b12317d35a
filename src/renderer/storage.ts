/** The page's own storage, for preferences that may be lost: without it every read finds nothing. */
export function readItem(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null; // Storage is switched off or full: as if nothing had been kept.
  }
}

export function writeItem(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // The preference holds until the window closes.
  }
}

/** Names the data root that this window belongs to. */
function currentRootTag(): string | undefined {
  return window.ostrelAPI?.dataRootTag;
}

/** The key for what belongs to one data root only. The tag never changes while a page lives. */
export function rootScopedKey(key: string, tag: string | undefined = currentRootTag()): string {
  return !tag || tag === 'legacy' ? key : `${key}@${tag}`;
}

export function removeItem(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Without storage there is nothing to remove.
  }
}
