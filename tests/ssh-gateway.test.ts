/*
 * Starts, finds, patches, restarts and stops the gateways of an SSH host without any window,
 * through the functions that the application itself uses. Each test gets a host, a line and a port
 * of its own. Most go through `look`, which fetches the address and key of the gateway anew, then
 * compare the process id in gateway.pid to see whether it was restarted. The engine's files, its
 * launcher or its records are altered beforehand to bring about the case in question.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { probeRemoteDashboard } from '../src/main/remote/chat/probe.ts';
import { type RemoteRequestOptions, remoteRequestJson } from '../src/main/remote/http/request.ts';
import { sshRunEngine } from '../src/main/remote/ssh/engine-command.ts';
import { createSshGateways } from '../src/main/remote/ssh/gateway.ts';
import { openSshLine, type SshLine } from '../src/main/remote/ssh/line/line.ts';
import { freePort } from './application.ts';
import { hasSshd, startSshHost } from './ssh-host.ts';

describe.skipIf(!hasSshd)('the gateways of an SSH host', () => {
  let host: Awaited<ReturnType<typeof startSshHost>>;
  let line: SshLine;
  let gateways: ReturnType<typeof createSshGateways>;
  let remotePort: number;
  let mayPatch: boolean;

  beforeEach(async () => {
    [host, remotePort] = await Promise.all([startSshHost(), freePort()]);
    // The host's PATH must be in place before the line is opened, as programs are looked up
    // through it.
    vi.stubEnv('PATH', host.PATH);
    line = openSshLine(host.login);
    mayPatch = true;
    // The answer is asked for through a function, so a test can change `mayPatch` after the
    // gateways were created.
    gateways = createSshGateways(line, { remotePort, mayPatch: () => mayPatch });
  });
  afterEach(async () => {
    line.close();
    await host.stop();
    vi.unstubAllEnvs();
  });

  const far = (path: string) => join(host.home, '.ostrel', path);
  const read = (path: string) => readFileSync(far(path), 'utf8');
  const pid = () => JSON.parse(read('gateway.pid')).pid;
  const look = () => gateways.target('default', { fresh: true });

  test('one that is older than the patch is restarted once it rests, and only then', async () => {
    writeFileSync(far('config.yaml'), 'model: {provider: custom, default: m, base_url: "http://127.0.0.1:9/v1"}\n');
    mayPatch = false;
    const stock = await look();
    const first = pid();
    // Without the patch the server has no socket for the chat, which is how the tests recognise a
    // stock gateway.
    await expect(probeRemoteDashboard(stock)).rejects.toMatchObject({ code: 'dashboard-no-socket' });
    const working = new AbortController();
    // Keeps the gateway busy: the first piece of the answer is awaited, so the work has surely
    // begun, and the rest is left open until the abort.
    await fetch(`${stock.remoteUrl}/v1/chat/completions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${stock.apiKey}` },
      body: JSON.stringify({ stream: true, messages: [{ role: 'user', content: '!slow:100' }] }),
      signal: working.signal,
    }).then(({ body }) => body?.getReader().read());

    mayPatch = true;
    // The patch is allowed now, but the gateway is at work. It is merely marked as waiting, and
    // the process stays the same.
    expect([(await look()).awaitsRestart, pid()]).toEqual([true, first]);
    working.abort();
    // Each look tries again, so the restart comes with the first one after the work has ended.
    await expect.poll(async () => (await look()).awaitsRestart).toBeUndefined();
    const second = pid();
    await probeRemoteDashboard(await look());
    // Restarted exactly once: the process differs from the first, and the further look has not
    // replaced it again.
    expect([second === first, pid()]).toEqual([false, second]);
  });

  test('an engine that the patch doesn’t fit keeps its file and its gateway', async () => {
    const server = 'ostrel-agent/ostrel_cli/web_server.py';
    const source = read(server).replace('/api/model/set', '/api/model/other');
    await look();
    const first = pid();
    writeFileSync(far(server), source);
    await look();
    // Restarting would gain nothing if the file can't be patched, so both the process and the
    // source must be as before.
    expect([pid(), read(server)]).toEqual([first, source]);
  });

  test('an engine in an unusual place is patched there, and its library keeps what it doesn’t know', async () => {
    // The new place has a space in its name, so a path that isn't quoted somewhere on the way
    // would break.
    renameSync(host.checkout, join(host.home, 'my tools'));
    writeFileSync(host.launcher, '#!/bin/sh\nexec /usr/bin/python3 -B "$HOME/my tools/ostrel" "$@"\n');
    writeFileSync(far('config.yaml'), 'model: {provider: openai, default: org/big}\n');
    const stored = { provider: 'custom', model: 'a/One', base_url: 'http://Box:80/v1', contextLength: 8 };
    // The first entry isn't even an object, and the second has a field that the library doesn't
    // use. Both must survive the changes made below.
    writeFileSync(far('models.json'), JSON.stringify(['torn', stored]));
    const target = await look();
    // An id contains a slash, as in "custom:1:a/One". Encoded as "a%2FOne" it stays one segment of
    // the path.
    const ask = (method: RemoteRequestOptions['method'], id = '', body?: object) =>
      remoteRequestJson(target, `/api/model/library${id && `/${encodeURIComponent(id)}`}`, { method, body });
    const id = 'remote:library:custom:1:a/One';

    expect(await ask('GET')).toMatchObject({ models: [{ id: 'remote:active:openai:org/big' }, { id, name: 'One' }] });
    // Differs from the stored entry in upper and lower case, the default port 80 and the slash at
    // the end. It is the same model, so the existing id comes back and nothing is added.
    expect(await ask('POST', '', { provider: 'custom', model: 'A/one', baseUrl: 'http://box/v1/' })).toMatchObject({
      id,
    });
    await expect(ask('POST', '', { provider: 'x', model: 'y', api_mode: 'z' })).rejects.toThrow('invalid api_mode');
    const added = (await ask('POST', '', { provider: 'x', model: 'y' })) as { id: string };
    await ask('PATCH', id, { name: ' First ' });
    await ask('DELETE', added.id);
    await expect(ask('DELETE', added.id)).rejects.toMatchObject({ statusCode: 404 });
    // What was added is gone again, the name is trimmed from " First " to "First", and the entry
    // has now got its id in the file.
    expect(JSON.parse(read('models.json'))).toEqual(['torn', { ...stored, id, name: 'First' }]);

    // A file that can't be parsed gives a conflict, since a new list in its place would lose what
    // the user had.
    writeFileSync(far('models.json'), '[{');
    await expect(ask('POST', '', { provider: 'x', model: 'y' })).rejects.toMatchObject({ statusCode: 409 });
  });

  test('a patch with which the server would not load is left out, and the gateway starts', async () => {
    const server = 'ostrel-agent/ostrel_cli/web_server.py';
    // Takes away names that the patched server needs from this import, so the patch fits the text
    // but the result would not load.
    const source = read(server).replace('import Any, Dict, List, Optional', 'import Any');
    writeFileSync(far(server), source);
    expect(await remoteRequestJson(await look(), '/api/status')).toMatchObject({ profile: 'default' });
    // The source is back to the last letter, and no backup is left beside it.
    expect([read(server), existsSync(far(`${server}.orig`))]).toEqual([source, false]);
  });

  test('looking again costs a single journey', async () => {
    await look();
    await look();
    host.moveAway(4000);
    const began = Date.now();
    await look();
    // With 4000 ms for a journey, two would take at least 8000. Below 7900 there was one.
    expect(Date.now() - began).toBeLessThan(7900);
  });

  test('a clone gets a port of its own, and a gateway that died is started again', async () => {
    // The clone copies this config together with its port, so without a new one both gateways
    // would want the same.
    writeFileSync(far('config.yaml'), `platforms:\n  api_server:\n    extra: {port: ${await freePort()}} # mine\n`);
    await sshRunEngine(line, ['profile', 'create', 'copy', '--clone-from', 'default']);
    const [copy, own] = [await gateways.target('copy'), await gateways.target()];
    // The profile is left out of the request, so the answer tells which gateway really listens at
    // this address.
    expect(await remoteRequestJson({ ...copy, profile: undefined }, '/api/status')).toMatchObject({ profile: 'copy' });
    expect(read('profiles/copy/config.yaml')).toContain('# mine');

    process.kill(pid(), 'SIGKILL');
    await expect.poll(() => gateways.runs()).toBe(false);
    expect(await remoteRequestJson(await gateways.target(), '/api/status')).toMatchObject({ profile: 'default' });
    // The address must be the same as before the kill, because others still hold it.
    expect((await gateways.target()).remoteUrl).toBe(own.remoteUrl);
  });

  test('a restart whose line is lost is carried out all the same, and with a key that can’t be kept nothing is stopped', async () => {
    await look();
    const first = pid();
    // A stopped process doesn't act on SIGTERM, so the restart hangs at the point where the line
    // is to be cut.
    process.kill(first, 'SIGSTOP');
    // The catch is attached at once, as the rejection comes while other things are awaited.
    // SIGTERM is signal 15 and thus bit 0x4000 in the mask of pending signals: a 4 in the fourth
    // hex digit from the end, which the poll below waits for.
    const restarted = gateways.restart().catch((error) => error.code);
    // SIGTERM; the SIGSTOP from above may still be pending, too.
    await expect.poll(() => readFileSync(`/proc/${first}/status`, 'utf8')).toMatch(/ShdPnd:.*4...\n/);
    host.cut();
    expect(await restarted).toBe('unreachable');
    // Now the pending SIGTERM takes effect. That a new process follows proves that the host goes
    // on with the restart without the line.
    process.kill(first, 'SIGCONT');
    await expect.poll(pid).not.toBe(first);
    const second = pid();
    // The key is gone from the file, and the file can't be written. A gateway started now would
    // have a key that nobody finds again, so the old one must keep running.
    writeFileSync(far('.env'), 'A=1\n');
    chmodSync(far('.env'), 0o400);
    await expect(gateways.restart()).rejects.toMatchObject({ code: 'ssh-gateway-without-key' });
    expect([await gateways.runs(), pid(), read('.env')]).toEqual([true, second, 'A=1\n']);
  });

  test('an old record whose id is now a log’s reader, or another profile’s gateway, gets nobody a signal', async () => {
    await sshRunEngine(line, ['profile', 'create', 'work']);
    await gateways.target('work');
    const reader = spawn('tail', ['-F', far('logs/gateway.log')], { stdio: 'ignore' });
    onTestFinished(() => void reader.kill());
    // The record of the default profile names a living process that isn't its gateway. A check for
    // a running process alone would take it for one and stop it.
    for (const other of [reader.pid, JSON.parse(read('profiles/work/gateway.pid')).pid]) {
      writeFileSync(far('gateway.pid'), JSON.stringify({ pid: other }));
      // Has to follow the writing, which sets the time to now. 1e9 seconds lie in 2001, long
      // before either process was started.
      utimesSync(far('gateway.pid'), 1e9, 1e9);
      expect(await gateways.runs()).toBe(false);
      await gateways.stop();
    }
    // As after the clock was set forward.
    utimesSync(far('profiles/work/gateway.pid'), 1e9, 1e9);
    // `signalCode` stays null as long as no signal has ended the reader. The gateway of "work" is
    // still recognised, although its own record looks just as old.
    expect([reader.signalCode, await gateways.runs('work')]).toEqual([null, true]);
  });

  // Starting a process under another uid needs root, hence the condition.
  test.runIf(process.platform === 'linux' && process.getuid?.() === 0)('another user’s port gets no key', async () => {
    await look();
    const port = await freePort();
    // Prints a line as soon as it listens, which the test waits for, and then blocks on its input
    // so that the port stays taken.
    const listen = `import socket, sys; s = socket.create_server(("127.0.0.1", ${port})); print(flush=True); sys.stdin.read()`;
    const stranger = spawn('/usr/bin/python3', ['-c', listen], { uid: 65534, cwd: '/' });
    onTestFinished(() => void stranger.kill());
    await once(stranger.stdout, 'data');
    writeFileSync(far('config.yaml'), `platforms: {api_server: {extra: {port: ${port}}}}\n`);
    // The refusal comes with the target, so nobody has got a key to send to that port.
    await expect(look()).rejects.toMatchObject({ code: 'ssh-port-foreign' });
  });

  test('what systemd manages is started and stopped through systemd', async () => {
    mkdirSync(far('bin'));
    // Plays systemctl with files: "active" holds the process id, "asked" lists what was requested,
    // and "locked" makes calls with --no-ask-password fail as they do without the rights. That
    // refusal comes before the `case`, so it leaves no line in "asked".
    const systemctl = `#!/bin/sh
cd "$HOME/.ostrel"
[ "$1" = --no-ask-password ] && shift && [ -e locked ] && echo "Access denied" >&2 && exit 1
case $1 in
  list-unit-files) printf 'UNIT FILE STATE\\nostrel.service enabled\\n' ;;
  is-active) [ -e active ] && echo active || { echo inactive; exit 3; } ;;
  start) echo start >>asked; API_SERVER_PORT=${remotePort} setsid ./desktop-remote-ostrel gateway >/dev/null 2>&1 & echo $! >active ;;
  restart) echo restart >>asked; kill -9 "$(cat active)"; API_SERVER_PORT=${remotePort} setsid ./desktop-remote-ostrel gateway >/dev/null 2>&1 & echo $! >active ;;
  stop) echo stop >>asked; kill -9 "$(cat active)"; rm active ;;
esac
`;
    writeFileSync(far('bin/systemctl'), systemctl, { mode: 0o755 });
    // This sudo refuses each call, so there is no second way to the unit while it is locked.
    writeFileSync(far('bin/sudo'), '#!/bin/sh\necho "sudo: a password is required" >&2\nexit 1\n', { mode: 0o755 });
    appendFileSync(join(host.home, '.bashrc'), 'PATH="$HOME/.ostrel/bin:$PATH"\n');

    expect(await gateways.runs()).toBe(false);
    await probeRemoteDashboard(await look());
    writeFileSync(far('locked'), '');
    // The error must name the unit, so that the user knows what to stop by hand. The gateway must
    // not be killed behind systemd's back instead.
    await expect(gateways.stop()).rejects.toThrow('ostrel.service');
    expect(await gateways.runs()).toBe(true);
    rmSync(far('locked'));
    await gateways.restart();
    await probeRemoteDashboard(await look());
    await gateways.stop();
    // Exactly one call of each kind: the restart went through systemd as a restart, not as a stop
    // and a start, and the refused stop isn't listed.
    expect([await gateways.runs(), read('asked')]).toEqual([false, 'start\nrestart\nstop\n']);
    expect(existsSync(far('logs/gateway-start.log'))).toBe(false);
  });
});
