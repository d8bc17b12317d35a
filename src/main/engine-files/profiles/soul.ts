import { join } from 'node:path';
import { profileHome } from '../paths/profile-home.ts';
import { fileBytes, safeWriteFile } from '../writing/publish.ts';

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

export function writeSoul(text: string, profile?: string | null): boolean {
  try {
    safeWriteFile(soulPath(profile), text);
    return true;
  } catch (error) {
    console.error('[soul] can not be written', error);
    return false;
  }
}

/** Answers the built-in persona, also when it couldn't be written. */
export function resetSoul(profile?: string | null): string {
  writeSoul(DEFAULT_SOUL, profile);
  return DEFAULT_SOUL;
}
