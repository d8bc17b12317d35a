import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, connect, createUser } from './application.ts';

let user: Awaited<ReturnType<typeof createUser>>;

beforeAll(async () => {
  user = await createUser();
  await installEngine(user.home);
});
afterAll(() => user.remove());

function engineProcesses(): string[] {
  const listing = execFileSync('ps', ['-ww', '-ax', '-o', 'pid=,args='], { encoding: 'utf8' });
  return listing.split('\n').filter((line) => line.includes(`${user.home}/ostrel-agent/venv`));
}

const startDashboard = ({ page }: Application) =>
  page.evaluate(async () => {
    const both = await Promise.all([ostrelAPI.startDashboard('default'), ostrelAPI.startDashboard()]);
    return both.map(({ running, connection }) => running && connection?.pid);
  });

test('one engine server for the profile, and none when the application has ended, however it did', async () => {
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGKILL'] as const) {
    const application = await user.start();
    const [first, second] = await startDashboard(application);
    expect(first).toBeGreaterThan(0);
    expect(second).toBe(first);
    application.process.kill(signal);
    await once(application.process, 'exit');
    await expect.poll(engineProcesses).toEqual([]);
  }
  const application = await user.start();
  await startDashboard(application);
  await expect.poll(engineProcesses).toHaveLength(1);
  expect(await application.quit()).toBe(0);
  await expect.poll(engineProcesses).toEqual([]);
});

test('closed and opened again at once, it comes back', async () => {
  const closed = await user.start({ OSTREL_STANDIN: 'ignore-term' }); // so that it takes a while to end
  await startDashboard(closed);
  const ended = closed.quit();
  user.launch([], { CDP_PORT: String(closed.port) });
  await ended;

  const page = await connect(closed.port);
  const gone = new Promise((resolve) => page.context().browser()?.on('disconnected', resolve));
  page.evaluate(() => ostrelAPI.quitApp()).catch(() => {});
  await gone;
});
