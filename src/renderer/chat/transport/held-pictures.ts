import { readNote, writeNote } from './kept-notes.ts';
import type { Tab } from './tab.ts';
import type { Prompt } from './types.ts';

/**
 * The engine keeps pictures in its session until the next prompt, whose ever that is. So it is kept with the conversation
 * which server has some: a page that comes later must not send them along.
 */
export function holdPictures(tab: Tab, server: string, prompt: Prompt): void {
  tab.session.heldFor = prompt;
  write(tab, JSON.stringify(server));
}

/** A prompt has taken them along, or there were none. */
export function releasePictures(tab: Tab): void {
  tab.session.heldFor = null;
  write(tab, '');
}

/** Whether that server may still have some of which this page knows nothing. */
export async function hasUnknownPictures(tab: Tab, server: string): Promise<boolean> {
  const { session, conversation } = tab;
  if (session.heldFor !== null || conversation.storedId === null) return false;
  return (await readNote('pictures', isFar(tab), conversation.storedId)) === server;
}

/** The conversation goes on under another id. */
export async function movePictures(tab: Tab, from: string | null, to: string): Promise<void> {
  const server = from === null || from === to ? undefined : await readNote('pictures', isFar(tab), from);
  if (server === undefined) return;
  writeNote('pictures', isFar(tab), from, '');
  writeNote('pictures', isFar(tab), to, JSON.stringify(server));
}

const isFar = ({ options }: Tab) => options.connectionMode !== 'local';

const write = (tab: Tab, text: string) => writeNote('pictures', isFar(tab), tab.conversation.storedId, text);
