import { existsSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { quote } from '../installer/shell-command.ts';

export interface PasswordBridge {
  /** Belongs first on the installer's search path: its `sudo` asks for the password through this bridge. */
  folder: string;
  env: NodeJS.ProcessEnv;
  cleanup(): Promise<void>;
}

/** Sudo runs a small program that fetches the password over a socket which only this user can reach. */
export async function openPasswordBridge(getPassword: () => Promise<string | null>): Promise<PasswordBridge> {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-sudo-')); // open to this user only
  const [socket, askpass] = [join(folder, 'password'), join(folder, 'askpass')];
  const server = createServer(async (_, response) => {
    const password = await getPassword().catch(() => null);
    if (password === null) response.writeHead(403).end();
    else response.end(`${password}\n`);
  });
  const cleanup = async () => {
    server.closeAllConnections();
    server.close();
    await rm(folder, { recursive: true, force: true });
  };
  try {
    await new Promise<void>((resolve, reject) => server.once('error', reject).listen(socket, resolve));
    const script = (line: string) => ({ mode: 0o700, text: `#!/bin/sh\nexec ${line}\n` });
    const programs = {
      [askpass]: script(`curl -qsf --unix-socket ${quote(socket)} http://localhost/`),
      [join(folder, 'sudo')]: script(`${quote(systemSudo())} -A "$@"`),
    };
    for (const [file, { text, mode }] of Object.entries(programs)) await writeFile(file, text, { mode });
  } catch (error) {
    await cleanup();
    throw error;
  }
  return { folder, env: { SUDO_ASKPASS: askpass }, cleanup };
}

function systemSudo(): string {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, 'sudo')).find((file) => existsSync(file)) ?? '/usr/bin/sudo';
}
