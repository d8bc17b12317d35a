/*
 * Changes the desktop's proxy setting while the application runs or is closed, and checks which
 * way the messages of window and gateway take. Two local servers act as proxies and answer with
 * their names. The model addresses end in `.invalid`, which never resolves, so an answer can come
 * only through a proxy and a direct attempt ends in `APIConnectionError`. A small `gsettings`
 * script prints the file that `setDesktopProxy` writes. The second test takes over the home and
 * the running application from the first.
 */
import { once } from 'node:events';
import { appendFileSync, chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, createUser } from './application.ts';

/** Answers every prompt with its own name, and keeps the addresses that it was asked for. */
async function speaker(name: string) {
  const heard: string[] = [];
  // One entry per request, in order, and `undefined` where no key was sent; the second test reads
  // the last one.
  const keys: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    heard.push(request.url ?? '');
    keys.push(request.headers.authorization);
    const chunk = { choices: [{ delta: { content: `This is ${name}.` }, finish_reason: 'stop' }] };
    response
      .writeHead(200, { 'content-type': 'text/event-stream' })
      .end(`data: ${JSON.stringify(chunk)}\n\ndata: [DONE]\n\n`);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return { server, heard, keys, port: (server.address() as AddressInfo).port };
}

type Speaker = Awaited<ReturnType<typeof speaker>>;

let user: Awaited<ReturnType<typeof createUser>>;
let application: Application;
let speakers: Speaker[];
const file = (...names: string[]) => join(user.home, ...names);

/** As GNOME tells it. */
function setDesktopProxy(proxy?: Speaker): void {
  const place = 'org.gnome.system.proxy';
  // Without a proxy the mode is `none` and the port 0. The exceptions stay the same in both cases:
  // `*-intern.invalid` covers `gpu-intern.invalid`, but not `model.invalid`.
  const lines = [
    `${place} mode '${proxy ? 'manual' : 'none'}'`,
    `${place} ignore-hosts ['localhost', '*-intern.invalid']`,
  ];
  for (const scheme of ['http', 'https'])
    lines.push(`${place}.${scheme} host '127.0.0.1'`, `${place}.${scheme} port ${proxy?.port ?? 0}`);
  writeFileSync(file('../desktop-proxy'), lines.join('\n'));
}

/**
 * Serves for restarts too: it replaces `application`, so pages taken from the former one must not
 * be used afterwards.
 */
const start = async () => {
  application = await user.start({ PATH: [file('../bin'), process.env.PATH].join(delimiter) });
  await application.page.getByRole('textbox').waitFor();
};

beforeAll(async () => {
  user = await createUser();
  speakers = [await speaker('the first proxy'), await speaker('the second proxy')];
  // Creates the home along with the profile's folder, so the files below can be written.
  mkdirSync(file('profiles/work'), { recursive: true });
  writeFileSync(file('config.yaml'), 'model: {provider: custom, default: m, base_url: "http://model.invalid/v1"}\n');
  writeFileSync(
    file('profiles/work/config.yaml'),
    'model: {provider: custom, default: m, base_url: "http://gpu-intern.invalid/v1"}\n',
  );
  for (const place of ['.', 'profiles/work']) writeFileSync(file(place, '.env'), 'CUSTOM_API_KEY=k\n');
  writeFileSync(file('desktop.json'), '{"locale": "en"}');
  const program = file('../bin/gsettings');
  mkdirSync(dirname(program));
  // The script ignores its arguments and prints the file anew at each call, so a changed setting
  // is there for the next reader. The file must exist before the first start, which is why
  // `setDesktopProxy` comes ahead of `start`.
  writeFileSync(program, `#!/bin/sh\ncat '${file('../desktop-proxy')}'\n`);
  chmodSync(program, 0o755);
  await installEngine(user.home);
  setDesktopProxy();
  await start();
});
afterAll(async () => {
  for (const { server } of speakers) server.close();
  await user.remove();
});

/** Comes back to the window, and reads for a moment. */
async function comeBack(): Promise<void> {
  await application.page.evaluate(() => dispatchEvent(new Event('focus')));
  // The event gives nothing back to wait for, so a fixed pause leaves the application time to take
  // up the setting.
  await wait(1500);
}

async function say(text: string): Promise<string> {
  const { page } = application;
  await page.getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
  // An error counts as an answer, so a message that fails ends the wait too. Earlier answers stay
  // on the page; a new one shows by the growing count and is then the last.
  const answer = page.getByText(/This is .*|APIConnectionError.*/).filter({ visible: true });
  const before = await answer.count();
  await expect.poll(() => answer.count()).toBeGreaterThan(before);
  return answer.last().innerText();
}

/** As a messenger or a job would: of the gateway, which lives on without a window. */
async function askGateway(profile: string): Promise<string> {
  // Port and key are read at each call, because a gateway may have been started anew since. A file
  // that is missing for the moment makes the call fail; the polls turn that into text and try
  // again.
  const read = (name: string) => readFileSync(file(profile, name), 'utf8');
  const key = /^API_SERVER_KEY=(.*)$/m.exec(readFileSync(file('.env'), 'utf8'))?.[1]; // for both
  const answer = await fetch(
    `http://127.0.0.1:${JSON.parse(read('gateway.desktop-owner.json')).port}/v1/chat/completions`,
    {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
      body: JSON.stringify({ messages: [{ role: 'user', content: 'Hello' }] }),
    },
  );
  // The text is returned whatever the status, so the tests can look for an error in it as well.
  return answer.text();
}

const gatewayPid = () => JSON.parse(readFileSync(file('gateway.pid'), 'utf8')).pid;

test.runIf(process.platform === 'linux')('each message takes the way that the desktop names by then', async () => {
  const [first, second] = speakers as [Speaker, Speaker];
  // Both gateways run from here on: the default one, whose model needs the proxy, and that of
  // `work`, whose host is among the exceptions.
  await application.page.evaluate(() => Promise.all([ostrelAPI.startGateway(), ostrelAPI.startGateway('work')]));
  expect(await say('Nobody there')).toContain('APIConnectionError');

  setDesktopProxy(first);
  await comeBack();
  expect(await say('One')).toContain('the first proxy');
  // The gateway is polled because it may take up the setting later than the window.
  await expect.poll(() => askGateway('.').catch(String)).toContain('the first proxy');
  setDesktopProxy(second);
  await comeBack();
  expect(await say('Two')).toContain('the second proxy');
  await expect.poll(() => askGateway('.').catch(String)).toContain('the second proxy');
  // The company's own server can't be found here, and no proxy learns of it.
  await expect.poll(() => askGateway('profiles/work').catch(String)).toContain('APIConnectionError');

  // With the setting unchanged, closing and opening the window must leave the gateway alone: same
  // process, and an answer at the first call, without polling. Below, the proxy changes while the
  // window is closed, and the gateway must follow after the start.
  const left = gatewayPid();
  await application.quit();
  await start();
  await comeBack();
  expect([gatewayPid(), await askGateway('.')]).toEqual([left, expect.stringContaining('the second proxy')]);
  await application.quit();
  setDesktopProxy(first);
  await start();
  await expect.poll(() => askGateway('.').catch(String)).toContain('the first proxy');
  expect(await say('Three')).toContain('the first proxy');

  // Taking the proxy away counts as a change too: both must go back to the direct way, which leads
  // nowhere here.
  setDesktopProxy();
  await comeBack();
  expect(await say('Four')).toContain('APIConnectionError');
  await expect.poll(() => askGateway('.').catch(String)).toContain('APIConnectionError');

  setDesktopProxy(first);
  await comeBack();
  expect(await say('Five')).toContain('the first proxy');
  const { page } = application;
  // The default profile moves to the excepted host while a proxy is set, and the new tab must go
  // there directly. The error alone wouldn't prove that, so the last check lists every address the
  // proxies heard that isn't `model.invalid` and expects none.
  await page.evaluate(() => ostrelAPI.setModelConfig('custom', 'm', 'http://gpu-intern.invalid/v1', 'default'));
  await page.keyboard.press('Control+n');
  await page.getByRole('tab', { name: /New/ }).waitFor();
  expect(await say('Six')).toContain('APIConnectionError');
  expect([...first.heard, ...second.heard].filter((address) => !address.startsWith('http://model.invalid/'))).toEqual(
    [],
  );
});

test.runIf(process.platform === 'linux')(
  'a key that was written by hand, or that the vault gives by now, is used',
  async () => {
    const [first] = speakers as [Speaker, Speaker];
    await application.quit();
    setDesktopProxy(first);
    // Prints the key only once the file `open` exists. Until then `test` fails, the command gives
    // nothing, and the key is missing.
    const command = ['sh', '-c', `test -e '${file('open')}' && echo GROQ_API_KEY=from-the-vault`];
    const model = { provider: 'groq', default: 'm', base_url: 'http://model.invalid/v1' };
    // JSON is valid YAML too, so it can be written to `config.yaml` as it is. Emptying `.env`
    // leaves the command as the only source set up here for the key.
    writeFileSync(file('config.yaml'), JSON.stringify({ model, secrets: { command } }));
    writeFileSync(file('.env'), '');
    await start();
    const { page } = application;
    const missing = page.getByText('Missing GROQ_API_KEY').filter({ visible: true });
    await missing.waitFor();

    // Now the command gives the key. The renewed check must make the notice disappear without a
    // restart, and the next request must carry that key.
    writeFileSync(file('open'), '');
    await page.evaluate(() => ostrelAPI.rerunConfigHealth());
    await missing.waitFor({ state: 'detached' });
    await wait(1500);
    await say('Five');
    expect(first.keys.at(-1)).toBe('Bearer from-the-vault');

    // The command still gives its own key, so this shows that a line in `.env` goes before it, and
    // that returning to the window is enough for it to be used.
    appendFileSync(file('.env'), 'GROQ_API_KEY=by-hand\n');
    await comeBack();
    await say('Six');
    expect(first.keys.at(-1)).toBe('Bearer by-hand');
  },
);
