/** Other runs of the application, and the engine, write these files too: each change holds only if the text is as it was read. */
import { moveInPlace, removeWhenFree, textWhenFree } from '../../../platform/files/index.ts';
import { discardStaged, stageFile } from '../../roots/index.ts';
import { createExclusively, underGatewayCasLock } from './lock.ts';
import type { GatewayOwnerSidecar } from './owner-sidecar.ts';
import type { GatewayPidEntry } from './pid-record.ts';

/** `observedRaw` is the whole text that was read before; nothing when there was no file. */
export function writeGatewayOwnerCas(
  path: string,
  sidecar: GatewayOwnerSidecar,
  observedRaw: string | undefined,
): 'written' | 'race' {
  const text = `${JSON.stringify(sidecar)}\n`;
  const written = observedRaw === undefined ? createExclusively(path, text) : replace(path, text, observedRaw);
  return written ? 'written' : 'race';
}

function replace(path: string, text: string, observedRaw: string): boolean {
  return underGatewayCasLock(`${path}.lock`, (stillHeld) => {
    if (textWhenFree(path) !== observedRaw) return false;
    const staged = stageFile(path, text);
    try {
      if (!stillHeld()) return false;
      moveInPlace(staged, path);
      return true;
    } finally {
      discardStaged(staged);
    }
  });
}

export const removeGatewayOwnerCas = (path: string, observedRaw: string) =>
  remove(path, `${path}.lock`, (text) => text === observedRaw);

/** The engine takes no lock; the comparison keeps a record that it has written anew meanwhile. */
export const removeGatewayPidCas = ({ path, raw }: GatewayPidEntry) =>
  remove(path, `${path}.desktop.lock`, (text) => text.trim() === raw);

function remove(path: string, lock: string, isAsRead: (text: string) => boolean): boolean {
  return underGatewayCasLock(lock, (stillHeld) => {
    if (!isAsRead(textWhenFree(path)) || !stillHeld()) return false;
    return removeWhenFree(path);
  });
}
