const QUIET_MS = 400;

export type CredentialValues = Readonly<Record<string, string>>;

/** A key is often pasted with a blank or a line end, and with that it is a wrong one. The field keeps what was typed. */
const keyIn = (typed = '') => typed.trim();

/** Stores keys as they are typed: after a pause, one at a time, and only those that differ from what is stored. */
export function createCredentialSaves(save: (key: string, value: string) => Promise<boolean>) {
  const saved = new Map<string, string>();
  const desired = new Map<string, string>();
  /** In the order of their first change. */
  const touched = new Set<string>();
  const written = new Set<string>();
  let hydrated = false;
  let refusal: unknown;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let running: Promise<boolean> | undefined;

  const isPending = (key: string) => touched.has(key) && saved.get(key) !== keyIn(desired.get(key));
  const firstPending = () => [...touched].find(isPending);

  /** Takes over what is stored, and answers what to show. An edit that isn't stored yet stays. */
  function hydrate(values: CredentialValues): CredentialValues {
    hydrated = true;
    for (const key of new Set([...Object.keys(values), ...desired.keys()])) {
      const stored = values[key] ?? '';
      if (!isPending(key)) {
        if (stored !== saved.get(key)) written.delete(key); // Somebody else's change.
        if (!desired.has(key) || stored !== keyIn(desired.get(key))) desired.set(key, stored);
      }
      saved.set(key, stored);
    }
    return Object.fromEntries(desired);
  }

  function change(key: string, value: string): void {
    if (hydrated && !saved.has(key)) saved.set(key, '');
    desired.set(key, value);
    touched.add(key);
    clearTimeout(timer);
    timer = setTimeout(flush, QUIET_MS);
  }

  /** Looks again after each save, so that what is typed meanwhile is stored by the same run. */
  async function drain(): Promise<boolean> {
    for (let key = firstPending(); key !== undefined; key = firstPending()) {
      const value = keyIn(desired.get(key));
      refusal = undefined;
      const isSaved = await save(key, value).catch((error) => {
        refusal = error;
        return false;
      });
      if (!isSaved) return false; // It stays pending, for the next flush.
      saved.set(key, value);
      written.add(key);
    }
    return true;
  }

  /** True once everything typed is stored; false at the first refusal. */
  function flush(): Promise<boolean> {
    clearTimeout(timer);
    timer = undefined;
    if (!running && firstPending() === undefined) return Promise.resolve(true);
    running ??= drain().finally(() => {
      running = undefined;
    });
    return running;
  }

  return {
    hydrate,
    change,
    flush,
    /** The key was changed here, and is stored as it stands. */
    hasSavedChange: (key: string) => written.has(key) && !isPending(key),
    /** The change has been acted on: from now on the key counts as one that was only loaded. */
    forgetChange: (key: string) => void written.delete(key),
    isPending,
    /** Why the last save failed, if that is known. */
    refusal: () => refusal,
    /** Stores the keystrokes that still wait for their pause. */
    flushPending(): void {
      if (timer !== undefined) void flush();
    },
  };
}
