import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { manualInstallCommand } from './manual-command.ts';
import { shellInstallCommand } from './shell-command.ts';
import { windowsInstallCommand } from './windows-command.ts';

const run = promisify(execFile);
const SCRIPT = 'echo "$OSTREL_HOME|$OSTREL_INSTALL_DIR|$*"; exit 3\n\n';

const mirror = createServer((request, response) => {
  if (request.url === '/good/releases/v9/install.sh') return response.end(SCRIPT);
  if (request.url?.startsWith('/empty')) return response.end();
  if (request.url?.startsWith('/cut')) {
    response.writeHead(200, { 'content-length': SCRIPT.length }).write(SCRIPT.slice(0, 20));
    return setImmediate(() => response.destroy());
  }
  if (request.url?.startsWith('/changed')) return response.end(`${SCRIPT}rm -rf /tmp/x\n`);
  if (request.url?.startsWith('/endless')) {
    const more = () => void response.write(Buffer.alloc(1 << 20));
    return response.on('drain', more) && more();
  }
  response.writeHead(500).end('no');
});
let address: string;
beforeAll(async () => {
  await once(mirror.listen(0, '127.0.0.1'), 'listening');
  address = `http://127.0.0.1:${(mirror.address() as AddressInfo).port}`;
});
afterAll(() => mirror.close());

test.each([
  ['the second mirror answers', ['broken', 'good'], 3],
  ['an empty answer, then a changed one', ['empty', 'changed'], 86],
  ['an answer without end, then a whole one', ['endless', 'good'], 3],
  ['no mirror at all', [], 86],
])('online: %s', async (_, mirrors, code) => {
  const command = shellInstallCommand({
    source: { kind: 'online' },
    release: {
      ref: 'v9',
      mirrors: mirrors.map((name) => `${address}/${name}/`),
      installerSha256: createHash('sha256').update(SCRIPT).digest('hex'),
    },
    home: "/home/o'neil $HOME",
    program: '/p',
    updateOnly: true,
  });
  const failure = await run('bash', ['-c', command]).catch((error) => error);
  expect(failure.code).toBe(code);
  const printed = "/home/o'neil $HOME|/p|--skip-setup --branch v9 --update-only --skip-browser\n";
  expect(failure.stdout.replace(/^Downloading.*\n/gm, '')).toBe(code === 3 ? printed : '');
  expect(/wrong SHA-256/.test(failure.stderr)).toBe(mirrors.some((name) => ['changed', 'endless'].includes(name)));
});

test.each([
  ['a download that breaks off, then a whole one', ['cut', 'good'], 3, '||--skip-setup --branch v9\n'],
  ['a changed installer', ['changed'], 1, ''],
])('by hand, in a shell: %s', async (_, mirrors, code, printed) => {
  const release = {
    ref: 'v9',
    mirrors: mirrors.map((name) => `${address}/${name}`),
    installerSha256: createHash('sha256').update(SCRIPT).digest('hex'),
  };
  const env = { PATH: process.env.PATH ?? '' };
  const failure = await run('sh', ['-c', manualInstallCommand(release, 'linux') ?? ''], { env }).catch(
    (error) => error,
  );
  expect([failure.code, failure.stdout]).toEqual([code, printed]);
});

test('by hand, on Windows: nothing in the line that PowerShell or cmd would replace when it is pasted', () => {
  const release = { ref: 'v9', mirrors: ['https://a.example', 'https://b.example'], installerSha256: 'f00' };
  const [before, script, after] = manualInstallCommand(release, 'win32')?.split('"') ?? [];
  expect([before, after]).toEqual(['powershell -NoProfile -ExecutionPolicy Bypass -c ', '']);
  expect(script).toContain("irm 'https://b.example/releases/v9/install.ps1'");
  expect(script).not.toMatch(/[$%`]/);
});

test('on Windows the maker’s script decides which of its errors count', () => {
  const release = { ref: 'v9', mirrors: [], installerSha256: 'f00' };
  const source = { kind: 'offline', script: 'C:\\install.ps1', payload: "C:\\O'Neil ‘O’Brien‚‛" } as const;
  const { args } = windowsInstallCommand({ source, release, updateOnly: false });
  const [program = ''] = args.slice(-1);
  expect(program).not.toContain('"');
  const lines = program.split('\n');
  expect([lines[0], ...lines.slice(-4)]).toEqual([
    "$ErrorActionPreference = 'Stop'",
    '$installer = [scriptblock]::Create($script)',
    "$ErrorActionPreference = 'Continue'",
    "& $installer -Offline -PayloadDir 'C:\\O''Neil ‘‘O’’Brien‚‚‛‛' -SkipSetup -Branch 'v9'",
    'if ($?) { exit 0 } else { exit 1 }',
  ]);
});
