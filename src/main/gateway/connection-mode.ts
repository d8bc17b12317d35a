import { getConnectionConfig } from '../engine-files/index.ts';

/** Whether the engine runs on another machine. */
export function isRemoteMode(): boolean {
  const { mode } = getConnectionConfig();
  return mode === 'remote' || mode === 'ssh';
}

/** Whether the engine is reached by its address alone. */
export const isRemoteOnlyMode = () => getConnectionConfig().mode === 'remote';
