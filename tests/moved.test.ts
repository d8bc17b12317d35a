/** A computer that comes to another network while its engine, on another machine, works on. */
import type { ChildProcess } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { createUser } from './application.ts';
import { FAR_KEY, farHost, startFarEngine } from './far-engine.ts';
import { canMakeNetworks, createOfficeNetwork } from './office-network.ts';
import { startPracticeModel } from './practice-model.ts';

test.skipIf(!canMakeNetworks)(
  'in another network an answer comes whole, the next message arrives, and an approval gets through',
  async () => {
    const network = await createOfficeNetwork();
    // Registered right after each thing is made, so a later failure still clears up. Vitest runs
    // these in reverse order, which ends the user's application before its network is closed.
    onTestFinished(network.close);
    const user = await createUser(network);
    onTestFinished(user.remove);
    const far = join(dirname(user.home), 'far');
    for (const home of [far, user.home]) mkdirSync(home, { recursive: true });
    const models: ChildProcess[] = [];
    // Stands before the start of the model; the question mark covers a start that failed with no
    // process in the list.
    onTestFinished(() => void models[0]?.kill());
    const address = await startPracticeModel(models);
    writeFileSync(join(far, 'config.yaml'), `model: {provider: custom, default: practice, base_url: "${address}"}\n`);
    const engine = await startFarEngine(far);
    onTestFinished(engine.stop);
    await network.openFarDoor(9000, { port: engine.port, host: farHost.address });
    const connection = { connectionMode: 'remote', remoteUrl: 'http://10.77.0.2:9000', remoteApiKey: FAR_KEY };
    writeFileSync(join(user.home, 'desktop.json'), JSON.stringify({ ...connection, locale: 'en' }));

    const { page } = await user.start();
    // A move cuts connections without telling either end, so recovery may take longer than an
    // ordinary step.
    page.setDefaultTimeout(40_000);
    const text = (words: string) => page.getByRole('main').getByText(words).filter({ visible: true });
    async function say(words: string) {
      await page.locator('textarea').filter({ visible: true }).fill(words);
      await page.keyboard.press('Enter');
    }
    /** Sooner nobody has read what came last. */
    async function readAndMove() {
      await wait(2500);
      network.moveDesk();
    }
    await say('Counting !slow:7');
    await text('Still working').waitFor();
    network.moveDesk();
    await text('1 2 3 4 5 6 7').waitFor();
    // The message may not appear a second time after the reconnection.
    expect(await text('Counting').count()).toBe(1);

    await readAndMove();
    await say('Clean up !approve');
    const approve = page.getByRole('button', { name: 'Approve', exact: true });
    await approve.waitFor();
    // The approval is asked for on one network and given from the next.
    await readAndMove();
    await approve.click();
    await text('The folder is gone.').waitFor();
  },
);
