import { isRecord } from '../record.ts';
import type { VoicePlaybackPart } from './items.ts';

const MAX_PARTS = 4096;

/** The spoken pieces of a voice reply, if every one is well formed and together they are exactly its text. */
export function parseVoicePlayback(value: unknown, content: string): VoicePlaybackPart[] | undefined {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_PARTS) return undefined;
  const parts = value.map(readPart);
  if (!parts.every((part) => part !== undefined)) return undefined;
  return parts.map((part) => part.text).join('') === content ? parts : undefined;
}

/** An interrupted reply up to its last part that is known to have been heard; all of it when none is. */
export function heardOf(parts: readonly VoicePlaybackPart[]): string {
  const last = parts.findLast(({ state }) => state === 'confirmed');
  return parts.map(({ end, text }) => (!last || end <= last.end ? text : '')).join('');
}

function readPart(value: unknown): VoicePlaybackPart | undefined {
  if (!isRecord(value)) return undefined;
  const { start, end, text, state } = value;
  if (typeof text !== 'string' || text === '') return undefined;
  if (typeof start !== 'number' || typeof end !== 'number' || !Number.isFinite(end)) return undefined;
  if (!(start >= 0 && start <= end)) return undefined;
  if (state !== 'confirmed' && state !== 'unconfirmed') return undefined;
  return { start, end, text, state };
}
