/** An administrator upgrades the package from a terminal, under a running Quorvel. */
import assert from 'node:assert/strict';
import { copyFileSync, existsSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { packedFiles, packZip } from '../../pack.ts';
import { settle, visitScreens } from '../../walk/screens.ts';
import { gatewayRuns, say, startGateway, step, text, until } from './person.ts';
import type { System } from './system.ts';

const SKILL = '---\nname: late\ndescription: Comes after the upgrade.\n---\nSay hello.\n';

/**
 * `page` is the window of a running application, and stays the same one throughout: the upgrade
 * replaces the files below it without a restart.
 */
export async function tryUpgrade(system: System, page: Page, next: string): Promise<void> {
  step('upgrade while an answer streams');
  await startGateway(page);
  copyFileSync(next, system.path('/tmp/next.deb'));
  await say(page, '!slow:25');
  const stop = page.getByRole('button', { name: '停止' });
  // The button shows that the answer has begun, so the installation surely falls into it.
  await stop.waitFor();
  await system.asRoot('apt-get install -y -q /tmp/next.deb');
  // Holds only for a package whose late files lie in another folder, as `createMaker` builds them
  // with `next-assets`. Otherwise the screens below would load from files of the same name and
  // prove nothing.
  assert.ok(!existsSync(system.path('/usr/lib/quorvel/dist/interface/assets')), 'the old files are gone');
  assert.ok(await stop.isVisible(), 'the answer outlasts the upgrade');
  await stop.waitFor({ state: 'detached' });
  // Alerts without any text do not count.
  assert.equal(await page.getByRole('alert').filter({ hasText: /\S/ }).count(), 0, 'the answer ends well');

  step('its gateway can be stopped, and started again');
  // The first round stops the gateway from before the upgrade and starts one from the new files.
  // The second stops that one too and leaves none running.
  for (const again of [true, false]) {
    assert.ok(await gatewayRuns(system));
    await page.evaluate(() => ostrelAPI.stopGateway());
    await until('the gateway has ended', async () => !(await gatewayRuns(system)));
    if (!again) break;
    await startGateway(page);
  }

  step('a part of the main process that loads late');
  writeFileSync(system.path('/tmp/skill.zip'), packZip(packedFiles({ 'late/SKILL.md': SKILL })));
  const imported = await page.evaluate(() => ostrelAPI.importLocalSkill('/tmp/skill.zip'));
  assert.ok(imported.success, JSON.stringify(imported));

  const faults: string[] = [];
  // Both listeners come before the first screen is opened, so a late file that is missing shows up
  // as a 404 or as an error of the page.
  page.on('pageerror', (error) => faults.push(error.message));
  page.on('response', (answer) => void (answer.status() === 404 && faults.push(answer.url())));
  let screens = 0;
  await visitScreens(page, async (screen) => {
    await settle(page);
    screens += 1;
    if (await page.getByText(text('common.errorTitle')).count()) faults.push(screen);
  });
  // Compared as a list, so a failure names all that went wrong, not just the first.
  assert.deepEqual(faults, []);
  step(`all ${screens} screens open`);
}
