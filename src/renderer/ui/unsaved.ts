/** What was typed and isn't saved yet. Whoever ends Quorvel asks first, and no field has to tell of itself. */
import { useEffect, useId } from 'react';
import { createStore, useStore } from '../store.ts';

/** A text that outlives the page on which it is typed. */
interface Unsaved {
  text: string;
  /** What stood there when the typing began; undefined for something new. */
  read?: string;
}

/** Outside the page, which is made anew for each profile and connection. Never a key. */
const texts = createStore<Readonly<Record<string, Unsaved | undefined>>>({});

const isChange = (one: Unsaved | undefined): boolean => one !== undefined && one.text !== (one.read ?? '');

/** `place` names engine and profile, `what` the text. Setting nothing discards it. */
export function useUnsaved(place: string, what: string) {
  const key = `${place} ${what}`;
  const set = (next?: Unsaved | ((now?: Unsaved) => Unsaved | undefined)) =>
    texts.update((all) => ({ ...all, [key]: typeof next === 'function' ? next(all[key]) : next }));
  /** What was typed while the save was on its way stays, as a change to the saved text. */
  const settle = (saved: string) =>
    set((now) => (now && now.text !== saved ? { text: now.text, read: saved } : undefined));
  return [useStore(texts, (all) => all[key]), set, settle] as const;
}

type Control = Element & { value?: string };

/** What stood in a form's field when the user came to it, or when it was last sent. */
const found = new WeakMap<Control, string | undefined>();
/** In these the user has typed since then: what a form itself writes into its fields is nobody's loss. */
const touched = new WeakSet<Control>();

/** `data-no-loss` marks a field that saves itself, and a form whose few signs are typed again at once. */
function isTyped(field: Control): boolean {
  if (!touched.has(field) || field.closest('[data-no-loss]')) return false;
  return !!field.value && field.value !== found.get(field);
}
const typedIn = (form: HTMLFormElement): Control[] => [...form.elements].filter(isTyped);

export function noteField(field: Control): void {
  if (!touched.has(field)) found.set(field, field.value);
}

export const noteTyping = (field: Control): void => void touched.add(field);

/** What was typed in the form counts as saved, until the returned function takes that back. */
export function countAsSaved(form: HTMLFormElement): () => void {
  const before = typedIn(form).map((field) => [field, found.get(field)] as const);
  for (const [field] of before) {
    touched.delete(field);
    noteField(field);
  }
  return () => {
    for (const [field, text] of before) {
      touched.add(field);
      found.set(field, text);
    }
  };
}

const told = new Set<string>();

/** For what stands in no form, or isn't typed. */
export function useUnsavedForm(isUnsaved: boolean): void {
  const id = useId();
  useEffect(() => {
    if (!isUnsaved) return;
    told.add(id);
    return () => void told.delete(id);
  }, [id, isUnsaved]);
}

export const hasUnsaved = (): boolean =>
  told.size > 0 ||
  Object.values(texts.get()).some(isChange) ||
  [...document.forms].some((form) => typedIn(form).length > 0);
