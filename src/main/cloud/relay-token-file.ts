import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { enginePaths } from '../engine-files/index.ts';

export const relayTokenFile = () => join(enginePaths.OSTREL_HOME, 'desktop-relay-token.bin');

/** Throws when the sealed relay token stays in the active root. */
export const clearRelayToken = () => rmSync(relayTokenFile(), { force: true });
