import { t } from '../i18n/index.ts';
import { nameInQuitQuestion } from '../quitting/index.ts';
import { createStore, useStore } from '../store.ts';

/** A text that was typed and isn't saved yet. */
interface Unsaved {
  text: string;
  /** What stood there when the typing began; undefined for something new. */
  read?: string;
}

/** Outside the page, which is made anew for each profile and connection. */
const unsaved = createStore<Readonly<Record<string, Unsaved | undefined>>>({});

const isChange = (one: Unsaved | undefined): boolean => one !== undefined && one.text !== (one.read ?? '');
nameInQuitQuestion(() =>
  Object.values(unsaved.get()).some(isChange) ? { text: t('common.quitting.written') } : undefined,
);

/** `place` names engine and profile, `what` the text. Setting nothing discards it. */
export function useUnsaved(place: string, what: string) {
  const key = `${place} ${what}`;
  const set = (next?: Unsaved) => unsaved.update((all) => ({ ...all, [key]: next }));
  /** What was typed while the save was on its way stays, as a change to the saved text. */
  function settle(saved: string): void {
    const now = unsaved.get()[key];
    set(now && now.text !== saved ? { text: now.text, read: saved } : undefined);
  }
  return [useStore(unsaved, (all) => all[key]), set, settle] as const;
}
