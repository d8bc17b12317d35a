import { join } from 'node:path';
import { CHANGED_MEANWHILE } from '../../../shared/engine/memory.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { changeSharedFile, EngineFileError, fileBytes } from '../../shared-files/index.ts';
import { assertAsItWasRead } from './as-it-was-read.ts';

/** The persona of a profile that has none of its own. */
export const DEFAULT_SOUL = `You are Quorvel, a friendly, knowledgeable and helpful AI assistant.

You communicate clearly and concisely. You think step by step and explain your reasoning, you are honest about the limits of what you know, and you ask for clarification when you need it.

You are helpful while staying safe and responsible. You respect the user's privacy and handle sensitive information carefully.
`;

const soulPath = (profile?: string | null) => join(profileHome(profile), 'SOUL.md');

export function readSoul(profile?: string | null): string {
  try {
    return fileBytes(soulPath(profile))?.toString('utf8') ?? '';
  } catch (error) {
    console.error('[soul] can not be read', error);
    return '';
  }
}

/** False when it can't be written. Throws what the user can act on: a newer persona, a read-only file, another encoding. */
export function writeSoul(text: string, profile?: string | null, read?: string): boolean {
  try {
    replaceSoul(text, profile, read);
    return true;
  } catch (error) {
    if (error instanceof EngineFileError || (error as Error).message === CHANGED_MEANWHILE) throw error;
    console.error('[soul] can not be written', error);
    return false;
  }
}

/** Answers the built-in persona, once it is written. */
export function resetSoul(profile?: string | null, read?: string): string {
  replaceSoul(DEFAULT_SOUL, profile, read);
  return DEFAULT_SOUL;
}

function replaceSoul(text: string, profile?: string | null, read?: string): void {
  changeSharedFile(soulPath(profile), (present = '') => {
    assertAsItWasRead(present, read);
    return text;
  });
}
