/*
 * Drives a line to a real sshd through Python programs, file changes and gateways, and checks how
 * it holds up under load, delay, refusals and cuts. A fresh host and line are made for each test,
 * because many of them spoil the host's start-up file, launcher or known keys. Programs get their
 * input as JSON and print JSON, which `line.python` hands back as a value; failures reject with a
 * `code`, and the tests go by that. The line is closed before the host is stopped.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, chownSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sshProfileHome, sshRunEngine } from '../src/main/remote/ssh/engine-command.ts';
import { sshChangeFile, sshSetEnvValues } from '../src/main/remote/ssh/files.ts';
import { createSshGateways, type SshTarget } from '../src/main/remote/ssh/gateway.ts';
import { openSshLine, type SshLine } from '../src/main/remote/ssh/line/line.ts';
import { freePort } from './application.ts';
import { hasSshd, startSshHost } from './ssh-host.ts';

describe.skipIf(!hasSshd)('the line to an SSH host', () => {
  let host: Awaited<ReturnType<typeof startSshHost>>;
  let line: SshLine;

  beforeEach(async () => {
    host = await startSshHost();
    vi.stubEnv('PATH', host.PATH);
    line = openSshLine(host.login);
  });
  afterEach(async () => {
    line.close();
    await host.stop();
    vi.unstubAllEnvs();
  });

  test('carries thirty commands at once, also beside some that have no time-out', async () => {
    // Waits on its input without ever reading it, and the 0 passed with it sets no time-out.
    // Closing the line in `afterEach` rejects these eight calls, hence the empty `catch`.
    const endless = 'import select\nwatch = select.poll()\nwatch.register(1, 0)\nwatch.poll()';
    for (let count = 0; count < 8; count++) line.python(endless, null, 0).catch(() => {}); // They end with the line.
    // With the eight above, 38 programs are under way, while sshd by default allows ten sessions
    // on a connection. Quotes, `$(…)` and an emoji show that the input passes no shell unquoted.
    const texts = Array.from({ length: 30 }, (_, index) => `'"$(${index}) 🌹`);
    const echo = '# …\nimport json, sys\nprint(json.dumps(json.load(sys.stdin.buffer)))';
    expect(await Promise.all(texts.map((text) => line.python(echo, text)))).toEqual(texts);
  });

  test('does not lend the host the user’s keys, whatever they set for their own logins', async () => {
    const [path, config] = ['agent', 'config'].map((name) => join(host.home, '..', name)) as [string, string];
    const agent = createServer((asked) => asked.destroy()).listen(path);
    await once(agent, 'listening');
    onTestFinished(() => void agent.close());
    // The settings now name a listening agent and ask for forwarding. If the line obeyed them, the
    // program on the host would find `SSH_AUTH_SOCK` in its environment.
    const settings = readFileSync(config, 'utf8').replace(
      'IdentityAgent none',
      `IdentityAgent ${path}\nForwardAgent yes`,
    );
    writeFileSync(config, settings);
    expect(await line.python('import json, os\nprint(json.dumps("SSH_AUTH_SOCK" in os.environ))')).toBe(false);
  });

  test('says why it leads nowhere', async () => {
    // Opens a line of its own with the changed login and closes it whatever happens, so no earlier
    // refusal or open connection affects the next answer.
    const codeOf = (change = {}) => {
      const other = openSshLine({ ...host.login, ...change });
      return sshProfileHome(other)
        .catch((error) => error.code)
        .finally(other.close);
    };
    // `ssh` would read a host that begins with a dash as an option, here one that runs a command.
    expect(await codeOf({ host: '-oProxyCommand=id' })).toBe('ssh-bad-login');
    expect(await codeOf({ keyPath: host.wrongKey })).toBe('ssh-login-refused');
    expect(await codeOf({ port: await freePort() })).toBe('unreachable');
    await expect(sshProfileHome(line, 'nobody')).rejects.toMatchObject({ code: 'unknown-profile' });
    // From here each fault is added to those before it. A missing Python is reported although the
    // launcher is gone too, and a changed host key comes before both.
    rmSync(host.launcher);
    expect(await codeOf()).toBe('ssh-no-engine');
    writeFileSync(join(host.home, '.bashrc'), 'python3() { return 127; }\n');
    expect(await codeOf()).toBe('ssh-no-python');
    host.rememberAnotherHostKey();
    expect(await codeOf()).toBe('ssh-host-key-changed');
  });

  test('a refused login is not tried again at once, unless the user asks', async () => {
    const refused = openSshLine({ ...host.login, keyPath: host.wrongKey });
    const ask = () => expect(refused.python('print(1)')).rejects.toMatchObject({ code: 'ssh-login-refused' });
    await ask();
    await ask();
    // The second request was rejected without a new connection; only `forgetRefusal` lets the line
    // try again.
    expect(host.connections()).toBe(1);
    refused.forgetRefusal();
    await ask();
    expect(host.connections()).toBe(2);
  });

  test('runs none of the user’s own Python files, and stops listening to a program without an end', async () => {
    // The start-up file moves to the home, where `json.py` would hide the standard module if
    // Python looked in the working folder first.
    writeFileSync(join(host.home, '.bashrc'), 'cd\n');
    writeFileSync(join(host.home, 'json.py'), 'raise SystemExit("my homework")\n');
    expect(await line.python('import json\nprint(json.dumps(1))')).toBe(1);
    // There is no time-out here, so only the limit on the size of the output can end it.
    await expect(line.python('while True: print("y" * 99999)', null, 0)).rejects.toMatchObject({ code: 'too-large' });
  });

  test('is not taken for dead while it is only slow', async () => {
    await line.python('print(0)');
    await wait(5100);
    // Each piece now travels 3.5 seconds either way, so the answer takes at least seven. The count
    // of one connection shows that the line waited and did not log in anew.
    host.moveAway(7000);
    expect(await line.python('print(1)')).toBe(1);
    expect(host.connections()).toBe(1);
  });

  test('is not put out by what a login shell leaves running', async () => {
    // The background job writes two seconds after the login, while the first program is still
    // asleep. Its `5` is valid JSON and could pass for an answer.
    writeFileSync(join(host.home, '.bashrc'), '(sleep 2; echo "[1]+ Done"; echo 5) &\n');
    const long = 'import time\nprint(1, flush=True)\ntime.sleep(4)';
    expect(await line.python(long)).toBe(1);
    expect(await line.python('print(2)')).toBe(2);
  });

  test.runIf(process.getuid?.() === 0)('what root makes in another user’s home is that user’s', async () => {
    chownSync(host.home, 4321, 4322);
    await sshChangeFile(line, '~/memories/USER.md', () => 'tea', { makeFolder: true });
    expect(statSync(join(host.home, 'memories/USER.md'))).toMatchObject({ uid: 4321, gid: 4322 });
  });

  test('a change keeps the mode, and what somebody else wrote meanwhile', async () => {
    const file = join(host.home, '.env');
    writeFileSync(file, 'A=1\n');
    chmodSync(file, 0o640);
    await sshChangeFile(line, '~/.env', (text) => {
      // Somebody else writes between the reading and the writing. The change must then be worked
      // out again from `A=2`, so this function runs a second time and its first result is
      // discarded.
      if (text === 'A=1\n') writeFileSync(file, 'A=2\n');
      return `${text}B=3\n`;
    });
    // The line break would smuggle in a second variable, so the value is refused and the file
    // stays as it was.
    await expect(sshSetEnvValues(line, host.home, { C: 'x\nD=4' })).rejects.toMatchObject({ code: 'env-bad-value' });
    expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual(['A=2\nB=3\n', 0o640]);
  });

  test.each([
    ['a secret manager’s pipe', 'mkfifo "$0"; echo; while :; do echo A=1 > "$0"; done'],
    ['a read-only file', 'echo A=1 > "$0"; chmod 400 "$0"; echo'],
  ])('%s keeps its place', async (_, make) => {
    const file = join(host.home, '.env');
    const owner = spawn('sh', ['-c', make, file]);
    onTestFinished(() => void owner.kill());
    await once(owner.stdout, 'data');
    const { ino } = statSync(file);
    await expect(sshSetEnvValues(line, host.home, { B: '2' })).rejects.toMatchObject({ code: 'file-read-only' });
    // The same inode means that no new file was moved over the old one, which would have replaced
    // the pipe.
    expect(statSync(file).ino).toBe(ino);
  });

  test('each profile gets a gateway, a key and a forwarding, which comes back after a cut', async () => {
    const gateways = createSshGateways(line, { remotePort: await freePort() });
    const ask = async ({ remoteUrl, apiKey }: SshTarget) =>
      (await fetch(`${remoteUrl}/api/sessions`, { headers: { authorization: `Bearer ${apiKey}` } })).status;
    await sshRunEngine(line, ['profile', 'create', 'work']);
    const [own, work] = await Promise.all([gateways.target(), gateways.target('work')]);
    // The last request brings the default profile's key to the gateway of `work` and is refused,
    // so a key opens only its own.
    expect([await ask(own), await ask(work), await ask({ ...work, apiKey: own.apiKey })]).toEqual([200, 200, 401]);

    host.cut();
    // The line notices the cut with a delay. Asking for the target earlier could still meet the
    // old state.
    await expect.poll(line.isUp).toBe(false);
    expect(line.leadsTo(own.remoteUrl)).toBe(false);
    // Address and key are the same as before the cut, so whoever kept them can go on using them.
    expect(await gateways.target()).toEqual(own);
    expect(line.leadsTo(own.remoteUrl)).toBe(true);
    expect(await ask(own)).toBe(200);

    // Takes the key from the default profile. `fresh` must then report its absence instead of
    // returning the target known so far.
    writeFileSync(join(host.home, '.ostrel/.env'), '');
    await expect(gateways.target('default', { fresh: true })).rejects.toMatchObject({
      code: 'ssh-gateway-without-key',
    });
    await gateways.stop('work');
    expect([await gateways.runs(), await gateways.runs('work')]).toEqual([true, false]);
  });
});
