/*
 * Checks that a gateway, once started, comes back by itself however the application ended. Two
 * kinds of work, a change of the appliance's models and a disconnect, are first timed in full and
 * then cut off at ten points spread over that time, by turns with a quit and a kill. The real
 * check lies in connected, which starts the application anew and waits until the gateway runs, so
 * each round verifies the one before it.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { installEngine } from '../scripts/engine-payload.ts';
import { runningBox } from '../src/main/boxes/office.fixture.ts';
import { type Application, createUser } from './application.ts';

const MOMENTS = 10;
const SOON = { interval: 100 };

test('a gateway runs again after a quit or a kill at any moment of a change or a disconnect', async () => {
  const user = await createUser();
  onTestFinished(user.remove);
  await installEngine(user.home);
  writeFileSync(
    join(user.home, 'config.yaml'),
    'model:\n  provider: custom\n  default: m\n  base_url: http://127.0.0.1:1/v1\n',
  );
  const box = await runningBox();
  const status = ({ page }: Application) => page.evaluate(() => ostrelAPI.getIntranetStatus());
  const phaseOf = (app: Application) => status(app).then(({ phase }) => phase);
  const isServed = (app: Application) => app.page.evaluate(() => ostrelAPI.gatewayStatus());

  const WORK = {
    async change({ page }: Application) {
      // A new random name makes each call a real change; an unchanged list might leave nothing to
      // interrupt.
      box.models = [{ groupKey: 'chat', displayName: 'Other', modelName: crypto.randomUUID(), state: 'ready' }];
      await page.evaluate(() => ostrelAPI.syncIntranet());
    },
    async disconnect(app: Application) {
      const { contextId = '' } = await status(app);
      const { ok } = await app.page.evaluate((context) => ostrelAPI.disconnectIntranet(context, 'B1'), contextId);
      expect(ok).toBe(true);
    },
  };

  // After a disconnect the phase is idle, so the appliance is connected again and the next round
  // begins from the same state. The gateway is awaited before that, because it has to run without
  // the appliance too.
  async function connected(): Promise<Application> {
    const app = await user.start();
    await expect.poll(() => phaseOf(app), SOON).toMatch(/idle|ready/);
    await expect.poll(() => isServed(app), SOON).toBe(true);
    if ((await phaseOf(app)) === 'idle') {
      await app.page.evaluate((address) => ostrelAPI.syncIntranet(address, 'B1'), box.address);
      await expect.poll(() => phaseOf(app), SOON).toBe('ready');
    }
    return app;
  }

  let app = await user.start();
  await expect.poll(() => phaseOf(app), SOON).toBe('idle');
  // The only explicit start of the gateway. Later ones have to follow from what the application
  // remembers.
  await app.page.evaluate(() => ostrelAPI.startGateway());
  await app.quit();
  for (const work of [WORK.change, WORK.disconnect]) {
    app = await connected();
    // One undisturbed run gives the length to divide. If it took 500 ms, moment 3 would cut it off
    // after 150 ms, and with a kill, since 3 is odd.
    const began = performance.now();
    await work(app);
    const whole = performance.now() - began;
    await app.quit();
    for (let moment = 0; moment < MOMENTS; moment += 1) {
      app = await connected();
      void work(app).catch(() => {}); // It is cut off.
      await wait((whole * moment) / MOMENTS);
      // In the other case the exit is listened for before the signal is sent, so the event cannot
      // be missed.
      if (moment % 2 === 0) await app.quit();
      else await Promise.all([once(app.process, 'exit'), app.process.kill('SIGKILL')]);
    }
  }
  // The last interruption has no following round, so this start checks it.
  app = await connected();
  await app.quit();
});
