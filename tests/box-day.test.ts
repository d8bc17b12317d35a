/*
 * Follows one user through a working day with appliances in a simulated office network, once in
 * each of two languages. Appliances are started, stopped and moved to other addresses, and after
 * each change the settings pane, the skills page, the model chip and the chat must tell the same
 * story. Expected texts are looked up in the locale files by key, so the same steps serve both
 * languages. The steps build on each other: the appliance chosen in one is the one that vanishes
 * or moves in the next.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { pythonService, sharedSkill } from '../peers/box/record.ts';
import { PORT, writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { loadLocale, lookUp } from '../src/shared/i18n/index.ts';
import { createUser } from './application.ts';
import { canMakeNetworks, createOfficeNetwork } from './office-network.ts';

/**
 * Nothing is expected to listen on port 1, so the second service stays unconnected while the first
 * can work. The token holds a quote and a backslash, which break any place that writes it without
 * escaping.
 */
const OWN = {
  services: [pythonService('kb'), { name: 'down', displayName: 'Archive', url: 'http://127.0.0.1:1/mcp' }],
  secrets: { revision: 'r1', values: { BOX_KB_TOKEN: 'ab"c\\d' } },
  skills: [sharedSkill('minutes')],
};

test.skipIf(!canMakeNetworks).each(['en', 'zh-CN'] as const)(
  'pane, skills page, chip and chat agree while appliances come, move, vanish and change places (%s)',
  async (locale) => {
    // The locale has to be loaded before say and box look up their texts.
    await loadLocale(locale);
    const say = (key: string) => lookUp(key, locale);
    const box = (key: string) => say(`settings.intranet.${key}`);
    const network = await createOfficeNetwork();
    onTestFinished(network.close);
    const user = await createUser(network);
    onTestFinished(user.remove);
    await installEngine(user.home);
    await writeFirstConfig(user.home);
    writeFileSync(join(user.home, 'desktop.json'), JSON.stringify({ locale }));
    await network.startAtDesk(
      process.execPath,
      join(import.meta.dirname, '../peers/model/server.ts'),
      '--port',
      `${PORT}`,
    );
    let first = await network.startBox('10.77.0.2', 'B1');
    // Only B1 gets services, secrets and skills, so what the pane lists later can be traced to it.
    await first.change(OWN);
    await network.startBox('10.77.0.3', 'B2');

    let app = await user.start();
    const sees = (text: string) => app.page.getByText(text).filter({ visible: true }).first().waitFor();
    const press = (name: string) =>
      app.page.getByRole('button', { name, exact: true }).filter({ visible: true }).first().click();
    const tab = (name: string) => app.page.getByRole('tab', { name: box(`tabs.${name}`) }).click();
    const chip = () => app.page.locator('.model-trigger').filter({ visible: true }).first();
    // The row is found by the appliance's address, since the list may hold several models. The
    // chip is polled because it follows the click with a delay.
    async function choose(address: string, site: string) {
      await chip().click();
      await app.page.locator('.model-list .row', { hasText: address }).first().click();
      await expect.poll(() => chip().textContent()).toContain(site);
    }
    async function ask() {
      const field = app.page.locator('textarea').filter({ visible: true }).first();
      await field.fill('Hello');
      await field.press('Enter');
    }
    // Waits for either the chat's model chip or the skills page's tools, as the pane is opened
    // from both. Pressing the shortcut before one of them is there could go unheard.
    async function openPane() {
      await app.page.locator('.model-trigger, .tools').filter({ visible: true }).first().waitFor();
      await app.page.keyboard.press('Control+,');
      await app.page.locator('.settings .nav .row', { hasText: box('title') }).click();
    }
    const closePane = () => app.page.keyboard.press('Escape');

    // Of two appliances one is chosen; the user's own model stays.
    await openPane();
    // Two appliances answer, so the pane reports several and connects to none by itself. The first
    // connect button is the one of B1, as the next check confirms.
    await press(box('rediscover'));
    await sees(box('several'));
    await press(box('connect'));
    await sees(`Office B1 · ${box('phase.ready')}`);
    await closePane();
    // No model of the appliance has been chosen yet, so this answer must come from the user's own
    // model.
    await ask();
    await sees('For real answers');
    await openPane();
    await sees(`Office B1 · ${box('phase.ready')}`);
    await tab('tools');
    await sees(box('error.mcp-not-connected'));
    await sees(box('state.configured'));

    // It vanishes.
    await closePane();
    // The appliance's model is chosen while it still runs; otherwise the question after the stop
    // would go to the user's own model and be answered.
    await choose('10.77.0.2', 'Office B1');
    await first.stop();
    await ask();
    await sees(say('errors.boxUnreachable'));
    await openPane();
    await sees(box('error.box-unreachable'));
    // The skill must stay listed in the pane and on the skills page although its appliance is
    // gone.
    await tab('skills');
    await sees('minutes');
    await press(box('view.skills'));
    await app.page.locator('.settings').waitFor({ state: 'detached' });
    await sees('minutes');

    // It comes back, and moves.
    first = await network.startBox('10.77.0.2', 'B1');
    await first.change(OWN);
    await openPane();
    await press(box('rediscover'));
    await sees(`Office B1 · ${box('phase.ready')}`);
    await first.stop();
    // The same serial at a new address counts as a move. The pane only reports it, and the
    // connection changes when the user presses connect.
    first = await network.startBox('10.77.0.4', 'B1');
    await first.change(OWN);
    await press(box('rediscover'));
    await sees(box('previousMoved'));
    await press(box('connect'));
    await sees(`Office B1 · ${box('phase.ready')}`);
    await app.quit();

    // Away from the office.
    await first.stop();
    app = await user.start();
    // Started without its appliance, the chip shows the general title instead of the office's
    // name, while the skills remain listed.
    await choose('10.77.0.4', box('title'));
    await openPane();
    await tab('skills');
    await sees('minutes');

    // Another one takes its place.
    await tab('connection');
    await press(box('rediscover'));
    await sees('Office B2');
    // Narrowed to the row of B2, so that the button pressed cannot belong to another appliance.
    const device = app.page.locator('.device', { hasText: 'Office B2' });
    await device.getByRole('button', { name: box('connect'), exact: true }).click();
    await sees(`Office B2 · ${box('phase.ready')}`);
    await closePane();
    await choose('10.77.0.3', 'Office B2');
    await ask();
    await sees('For real answers');
    await app.quit();
  },
);
