/*
 * Starts the application as a real process and works it through its page, to see that calls reach
 * the main process, that another site's page gets none of this, and that start and end survive
 * rough conditions. One user serves the whole file. The tests in the group share one running
 * application, which is quit before the later tests start their own for the same user. Since a
 * launch beside a running application ends by itself, a test outside the group has to end what it
 * started.
 */
import { mkdir, rm, symlink } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { type Application, createUser } from './application.ts';

let user: Awaited<ReturnType<typeof createUser>>;
beforeAll(async () => {
  user = await createUser();
});
afterAll(() => user.remove());

describe('a running application', () => {
  let application: Application;
  beforeAll(async () => {
    application = await user.start();
  });
  afterAll(() => application.quit());

  test('its page calls the main process, and values cross unharmed', async () => {
    // A plain string, an object from a promise, a null compared inside the page, and a rejection.
    // The Error is caught in the page and reduced to its message, so that the refusal can be
    // compared as plain data.
    const answer = await application.page.evaluate(async () => ({
      tag: ostrelAPI.dataRootTag,
      status: await ostrelAPI.dataRootStatus(),
      missing: (await ostrelAPI.readFile('/no/such/file')) === null,
      refused: await ostrelAPI.setSessionRouteRecord('one', null as never).catch((error: Error) => error.message),
    }));
    expect(answer).toEqual({
      tag: 'legacy',
      status: { active: true, kind: 'legacy', locked: false, recoveryRequired: false },
      missing: true,
      refused: "Error invoking remote method 'set-session-route-record': session-route-record-id-mismatch",
    });
  });

  test('a question for the version and a second launch end by themselves', async () => {
    const version = user.launch(['--version']);
    expect(await version.exit).toBe(0);
    expect(version.output()).toMatch(/^\d+\.\d+\.\d+\n$/);
    // The first application still runs here, so this launch has to end with 0; the title read next
    // shows that the first one still answers.
    expect(await user.launch().exit).toBe(0);
    expect(await application.page.evaluate(() => document.title)).toBe('Quorvel');
  });

  test('a page of another site finds no way in, neither in a frame nor by taking the window', async () => {
    const server = createServer((_, response) => {
      response.setHeader('Content-Type', 'text/html');
      response.end('<title>other</title><p>other');
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    onTestFinished(() => void server.close());
    const address = `http://127.0.0.1:${(server.address() as { port: number }).port}/`;

    const { page } = application;
    await page.evaluate((src) => {
      const frame = Object.assign(document.createElement('iframe'), { src });
      document.body.append(frame);
      return new Promise((resolve) => frame.addEventListener('load', resolve));
    }, address);
    const frame = page.frames().find((found) => found.url() === address);
    // If the frame weren't found, the optional call would give undefined, which isn't equal to the
    // empty list, so the test would fail.
    expect(await frame?.evaluate(() => Object.keys(globalThis).filter((name) => /ostrel|quorvel/i.test(name)))).toEqual(
      [],
    );

    await page.evaluate((to) => void location.assign(to), address);
    await vi.waitFor(() => expect(page.url()).toContain('https://app.quorvel'));
    expect(await page.evaluate(() => ostrelAPI.getLocale())).toBe('zh-CN');
  });
});

test('after the process was killed the browser is gone too, and the next start works', async () => {
  const killed = await user.start();
  // Listens before the kill, or the event could pass unheard and the wait would last until the
  // timeout.
  const browserGone = new Promise((resolve) => killed.page.context().browser()?.on('disconnected', resolve));
  killed.process.kill('SIGKILL');
  await browserGone;
  const next = await user.start();
  expect(await next.page.evaluate(() => ostrelAPI.getAppVersion())).toMatch(/\d/);
  expect(await next.quit()).toBe(0);
});

test('it goes on when nobody reads its output any more', async () => {
  const application = await user.start();
  // With the reading ends destroyed, whatever the process prints from now on meets a broken pipe.
  for (const stream of [application.process.stdout, application.process.stderr]) stream?.destroy();
  for (let line = 0; line < 3; line++) await application.page.evaluate(() => ostrelAPI.openExternal('file:///refused'));
  expect(await application.page.evaluate(() => ostrelAPI.getLocale())).toBe('zh-CN');
  expect(await application.quit()).toBe(0);
});

test('it starts also while the folder of the profiles can’t be listed', async () => {
  const profiles = join(user.home, 'profiles');
  await mkdir(user.home, { recursive: true });
  await rm(profiles, { recursive: true, force: true });
  // The relative target is resolved from the link's own folder, so listing it fails with ELOOP,
  // whatever rights the user has.
  await symlink('profiles', profiles); // leads to itself
  onTestFinished(() => rm(profiles));
  expect(await (await user.start()).quit()).toBe(0);
});
