import { open } from 'node:fs/promises';
import { join } from 'node:path';
import type { LogTail } from '../../../bridge/channels/install.ts';
import { enginePaths } from '../../profile-paths/index.ts';

export const OWN_LOG = 'desktop.log';
const LOG_FILES = ['agent.log', 'errors.log', 'gateway.log', OWN_LOG];
/** Far more than the lines that anybody asks for; a log may have grown to gigabytes. */
export const MOST_LOG_BYTES = 4 << 20;

export const logFolder = () => join(enginePaths.OSTREL_HOME, 'logs');

/** The last lines of one of the engine home's logs. */
export async function readLogs(logFile?: string, lines?: number): Promise<LogTail> {
  const path = join(logFolder(), knownLog(logFile));
  return { content: (await readTail(path)).split('\n').slice(-logLineCount(lines)).join('\n'), path };
}

/** A name that isn't a log's means `agent.log`. */
export const knownLog = (name = ''): string => (LOG_FILES.includes(name) ? name : 'agent.log');

export const logLineCount = (asked = 0): number => (Number.isInteger(asked) && asked > 0 ? asked : 200);

export async function readTail(path: string): Promise<string> {
  try {
    await using file = await open(path);
    const { size } = await file.stat();
    const length = Math.min(size, MOST_LOG_BYTES);
    const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return buffer.toString('utf8', 0, bytesRead);
  } catch {
    return ''; // not written yet, or not ours to read
  }
}
