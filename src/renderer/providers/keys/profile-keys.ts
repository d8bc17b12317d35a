import { createStore } from '../../store.ts';
import { type CredentialValues, createCredentialSaves } from './credential-saves.ts';

export type ProfileKeys = ReturnType<typeof createProfileKeys>;

/** One profile's `.env` as its fields show and change it. Whatever is typed goes to this profile, however late. */
export function createProfileKeys(profile: string) {
  const values = createStore<CredentialValues>({});
  let loading: Promise<boolean> | undefined;
  let loaded = false;
  let savesEnded = 0;
  const saves = createCredentialSaves((key, value) =>
    window.ostrelAPI.setEnv(key, value, profile).finally(() => {
      savesEnded += 1;
    }),
  );

  async function read(): Promise<boolean> {
    const before = savesEnded;
    const stored = await window.ostrelAPI.getEnv(profile).catch(() => undefined); // The caller says so.
    if (savesEnded !== before) return read(); // The answer may be older than that save.
    if (stored) values.set(saves.hydrate(stored));
    loaded = stored !== undefined;
    return loaded;
  }

  /** False when the keys can't be read. */
  function load(reload = false): Promise<boolean> {
    if (!loading && loaded && !reload) return Promise.resolve(true);
    loading ??= read().finally(() => {
      loading = undefined;
    });
    return loading;
  }

  function change(key: string, value: string): void {
    values.update((old) => ({ ...old, [key]: value }));
    saves.change(key, value);
  }

  return { ...saves, values, load, change };
}
