import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { textWhenFree, whenFree } from '../files/index.ts';

/** How the page looked, for the first moment of the next start. */
export interface Look {
  /** Its background. */
  colour: string | null;
  /** The user chose a dark theme, whatever the computer's is. */
  dark: boolean;
}

const COLOUR = /^[\w(),./ %-]{1,60}$/;
const lookFile = (userData: string) => join(userData, 'first-colour');

/** The next start does without it where it can't be written. */
export async function rememberLook(userData: string, { colour, dark }: Look): Promise<void> {
  if (!isColour(colour)) return;
  await whenFree(() => writeFile(lookFile(userData), dark ? `${colour}\ndark` : colour)).catch(() => {});
}

export function lastLook(userData: string): Look {
  try {
    const [colour = '', scheme] = textWhenFree(lookFile(userData)).split('\n');
    return { colour: isColour(colour) ? colour : null, dark: scheme === 'dark' };
  } catch {
    return { colour: null, dark: false }; // first start
  }
}

/** It goes on the browser's command line, which has a limit. */
const isColour = (colour: unknown): colour is string => typeof colour === 'string' && COLOUR.test(colour);
