import { realpath } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { type Fetch, field, loopbackOrigin, readCounts, readSmallJson } from '../../processes/index.ts';

interface DesktopServeConnection {
  baseUrl: string;
  token: string;
  /** The process that serves. */
  pid?: number;
  profile?: string;
}

const COUNTS = ['active_agents', 'active_api_runs', 'process_completions', 'active_delegations'];

/** Whether this very server is working for this very profile. Rejects for every doubt: it is never taken for idle. */
export async function readDesktopServeActivity(
  { baseUrl, token, pid, profile = 'default' }: DesktopServeConnection,
  profileHome: string,
  fetchAnswer: Fetch = fetch,
): Promise<boolean> {
  try {
    const origin = loopbackOrigin(baseUrl);
    if (!token || !Number.isSafeInteger(pid) || Number(pid) < 1) throw new Error('no server');
    const url = `${origin}/api/desktop/activity?profile=${encodeURIComponent(profile)}`;
    const isOk = (status: number) => status === 200;
    const answer = await readSmallJson(fetchAnswer, url, { 'X-Ostrel-Session-Token': token }, isOk);

    const expected = { contract_version: 1, runtime: 'desktop-serve', pid, profile };
    const home = field(answer, 'profile_home');
    const busy = field(answer, 'busy');
    const genuine =
      Object.entries(expected).every(([name, value]) => field(answer, name) === value) &&
      typeof home === 'string' &&
      isAbsolute(home) &&
      (await realFolder(home)) === (await realFolder(profileHome)) &&
      typeof busy === 'boolean';
    const counts = readCounts(COUNTS.map((name) => field(answer, name)));
    if (!genuine) throw new Error('another server');
    return busy || counts.some((count) => count > 0);
  } catch (cause) {
    throw new Error('desktop-activity-unavailable', { cause });
  }
}

/** A data root may be reached through a link, and the engine names it as it was told. */
const realFolder = (path: string) => realpath(path).catch(() => resolve(path));
