import { appendFile, mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ConfigFixRecord } from '../../shared/engine/config-health.ts';
import { isRecord } from '../../shared/record.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { isMissing } from '../roots/index.ts';
import { parseJson } from '../shared-files/index.ts';

const configFixLogPath = () => join(enginePaths.OSTREL_HOME, 'logs', 'config-fixes.log');

/** Enough to tell two keys apart, and nothing at all of a short one. */
export const maskKey = (value: string) => (value.length < 16 ? '***' : `***${value.slice(-4)}`);

/** One line of JSON for each. Never rejects: the fix itself has been made. */
export async function appendConfigFixLog(records: readonly ConfigFixRecord[]): Promise<void> {
  const file = configFixLogPath();
  try {
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    await appendFile(file, records.map((record) => `${JSON.stringify(record)}\n`).join(''), { mode: 0o600 });
  } catch (error) {
    console.warn('[config-health] a fix was not logged:', (error as Error).message);
  }
}

/** The newest records first; a line that was cut is passed over. */
export async function readConfigFixLog(most = 50): Promise<ConfigFixRecord[]> {
  const text = await readFile(configFixLogPath(), 'utf8').catch((error) => {
    if (isMissing(error)) return '';
    throw error;
  });
  const records = text.split('\n').map(parseJson).filter(isRecord) as unknown as ConfigFixRecord[];
  return records.reverse().slice(0, Math.max(0, most));
}
