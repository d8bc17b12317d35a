import type { Place } from '../../bridge/index.ts';
import { getConnectionConfig } from '../engine-files/index.ts';

const PLACES = { local: 'local', remote: 'http', ssh: 'ssh' } as const;

/** Where the engine runs. The request registry chooses handlers by it, so they needn't ask. */
export const enginePlace = (): Place => PLACES[getConnectionConfig().mode];

/** Whether the engine runs on another machine. */
export const isRemoteMode = () => enginePlace() !== 'local';

/** Whether the engine is reached by its address alone. */
export const isRemoteOnlyMode = () => enginePlace() === 'http';
