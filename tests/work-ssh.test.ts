/*
 * Runs the application against an engine on an SSH host and checks that jobs, boards and messenger
 * settings land in the right profile there. User, host and page are made once and shared, and the
 * second profile exists before the connection is set. Calls go straight through the page's API
 * instead of its buttons, and some results are compared with the files on the host.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { createUser, freePort } from './application.ts';
import { hasSshd, startSshHost } from './ssh-host.ts';

describe.skipIf(!hasSshd)('jobs, boards and messengers on an SSH host', () => {
  let user: Awaited<ReturnType<typeof createUser>>;
  let host: Awaited<ReturnType<typeof startSshHost>>;
  let page: Page;

  beforeAll(async () => {
    [user, host] = await Promise.all([createUser(), startSshHost()]);
    mkdirSync(join(host.home, '.ostrel/profiles/second'), { recursive: true });
    // The second profile gets a port of its own, so that its server can't collide with that of the
    // default one.
    writeFileSync(join(host.home, '.ostrel/profiles/second/.env'), `API_SERVER_PORT=${await freePort()}\n`);
    ({ page } = await user.start({ PATH: host.PATH }));
    // Adds one free port for each end of the connection to the host's login.
    const login = { ...host.login, far: await freePort(), near: await freePort() };
    await page.getByRole('button').first().waitFor();
    await page.evaluate(
      (it) => ostrelAPI.setSshConfig(it.host, it.port, it.username, it.keyPath, it.far, it.near),
      login,
    );
  });
  afterAll(async () => {
    await user.remove();
    await host.stop();
  });

  test.each(['default', 'second'])('a job of the profile %s is made, pinned, run and removed', async (name) => {
    // The function runs inside the page and can't see variables of the test, so the profile is
    // passed in as an argument.
    const seen = await page.evaluate(async (profile) => {
      const route = { provider: 'custom', model: 'one', baseUrl: 'http://127.0.0.1:9/v1/' };
      // A leading hyphen, a quote and a command substitution: the prompt has to come back letter
      // for letter, neither read as an option nor expanded by a shell.
      const changes = [await ostrelAPI.createCronJob('0 0 1 1 *', "-it's $(id) !tool", '', '', profile, route)];
      const id = (await ostrelAPI.listCronJobs(true, profile))[0]?.id ?? '';
      changes.push(await ostrelAPI.pinCronJobModel(id, { ...route, model: 'two' }, profile));
      // The elements are awaited from left to right, so the job has run before it is paused.
      changes.push(await ostrelAPI.triggerCronJob(id, profile), await ostrelAPI.pauseCronJob(id, profile));
      const jobs = await ostrelAPI.listCronJobs(true, profile);
      changes.push(await ostrelAPI.removeCronJob(id, profile));
      return { changes, jobs, targets: await ostrelAPI.listCronDeliveryTargets(profile) };
    }, name);
    // The five changes are making, pinning, running, pausing and removing. The list was read
    // before the removal, so it shows the pinned model, the pause and the good run together.
    expect(seen).toMatchObject({
      changes: Array(5).fill({ success: true }),
      jobs: [{ prompt: "-it's $(id) !tool", model: 'two', state: 'paused', last_status: 'ok' }],
      targets: [{ id: 'local' }],
    });
  });

  test('the engine’s board, and the office companion’s', async () => {
    // A title that looks like an option must still arrive as a title, and only on the board of the
    // second profile.
    await page.evaluate(() => ostrelAPI.kanbanCreateTask({ title: '--far' }, 'second'));
    expect(await page.evaluate(() => ostrelAPI.kanbanListTasks({ profile: 'second' }))).toMatchObject({
      data: [{ title: '--far' }],
    });
    expect(await page.evaluate(() => ostrelAPI.kanbanListTasks())).toMatchObject({ data: [] });
    // Keeps the launcher's bytes, to put them back after the failure below. Overwriting an
    // existing file leaves its mode alone, so it stays executable.
    const launcher = readFileSync(host.launcher);
    writeFileSync(host.launcher, '#!/bin/sh\necho "OSError: [Errno 28] No space left on device" >&2\nexit 1\n');
    expect(await page.evaluate(() => ostrelAPI.kanbanCreateTask({ title: 'Much' }))).toMatchObject({
      success: false,
      error: expect.stringContaining('引擎所在机器的磁盘已满'),
    });
    writeFileSync(host.launcher, launcher);

    const folder = join(host.home, '.clawdbot/kavrin/task-manager');
    // One task of three comes through: the first, with its status translated to running. The
    // archived one is left out, and so is the one that has a number for an id and no title.
    const tasks = [
      { id: 'a', title: 'A', status: 'in_progress' },
      { id: 'b', title: 'B', isArchived: true },
      { id: 3 },
    ];
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'tasks.json'), JSON.stringify({ tasks }));
    expect(await page.evaluate(() => ostrelAPI.kanbanListKavrinHqTasks())).toMatchObject({
      data: [{ id: 'a', status: 'running' }],
    });
  });

  test('a platform’s state is read from the profile that it was written for', async () => {
    const update = { env: { TELEGRAM_BOT_TOKEN: 'hush' }, enabled: true, toolsets: { terminal: true } };
    await page.evaluate((it) => ostrelAPI.updateMessagingPlatform('telegram', it, 'second'), update);
    await page.evaluate(() => ostrelAPI.setPlatformEnabled('yuanbao', true, 'second'));
    expect(await page.evaluate(() => ostrelAPI.getPlatformEnabled('second'))).toMatchObject({
      telegram: true,
      yuanbao: true,
    });
    // The same question for the other profile, where nothing was written, must not show the
    // change.
    expect(await page.evaluate(() => ostrelAPI.getPlatformEnabled('default'))).toMatchObject({ telegram: false });
    expect(readFileSync(join(host.home, '.ostrel/profiles/second/config.yaml'), 'utf8')).toContain('terminal');
  });
});
