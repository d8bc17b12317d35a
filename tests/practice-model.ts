import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { root } from '../scripts/build.ts';

/** Answers the address of a new server. It is entered in `servers`, for whoever ends them. */
export async function startPracticeModel(servers: ChildProcess[]): Promise<string> {
  const server = spawn(process.execPath, [join(root, 'peers/model/server.ts'), '--port', '0']);
  servers.push(server);
  return String(await once(server.stdout, 'data')).trim();
}
