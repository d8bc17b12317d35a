import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, onTestFinished, test } from 'vitest';
import { sharedSkill } from '../peers/box/record.ts';
import { usageTotals } from '../peers/box/reports.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { runningBox } from '../src/main/boxes/office.fixture.ts';
import { createUser } from './application.ts';

test('a box is connected in the settings, answers, hears of its usage once, and is disconnected', async () => {
  const user = await createUser();
  onTestFinished(user.remove);
  await installEngine(user.home);
  writeFileSync(join(user.home, 'desktop.json'), '{"locale": "en"}');
  writeFileSync(join(user.home, 'config.yaml'), 'model:\n  provider: auto\n'); // As an installation leaves it.
  const box = await runningBox('B1', {
    skills: [sharedSkill('minutes')],
    notices: [{ id: 'n1', title: 'Maintenance', body: 'On Friday.', publishedAt: 'soon' }],
  });
  let app = await user.start();
  const press = (name: string) => app.page.getByRole('button', { name, exact: true }).click();
  const sees = (text: string) => app.page.getByText(text).first().waitFor();
  async function openPane() {
    await app.page.locator('textarea').first().waitFor();
    await expect
      .poll(async () => (await app.page.evaluate(() => ostrelAPI.getIntranetStatus())).phase)
      .not.toBe('disabled');
    await app.page.locator('textarea').first().click();
    await app.page.keyboard.press('Control+,');
    await app.page.locator('.settings .nav .row', { hasText: 'Appliance' }).click();
  }

  await press('Connect an appliance');
  await press('Enter an address');
  await app.page.getByLabel('Address of the appliance').fill(box.address);
  await press('Check appliance');
  await press('Connect');
  await app.page.getByText(/Office B1 · (Connected|Waiting)/).waitFor();
  await app.page.getByRole('tab', { name: 'Notices' }).click();
  await sees('soon');
  await app.page.getByRole('button', { name: /Maintenance/ }).click();
  await app.page.locator('.box-pane .tabs .dot').waitFor({ state: 'detached' });
  await app.page.keyboard.press('Escape');

  await sees('No model selected.');
  await app.page.locator('.model-trigger').click();
  await app.page
    .locator('.model-list .row', { hasText: /practice/i })
    .first()
    .click();
  await app.page.locator('textarea').fill('Hello');
  await app.page.keyboard.press('Enter');
  await sees('For real answers');
  await expect.poll(() => app.page.evaluate(() => ostrelAPI.isChatAtWork())).toBe(false);
  await openPane();
  await sees('Office B1 · Connected');

  // It outlives this run, and must not keep the next one from disconnecting.
  await app.page.evaluate(() => ostrelAPI.startGateway());

  // The box takes the last report, but its reply is cut off.
  box.switches = { on: '/api/v1/devices/report', cut: true };
  await app.quit();
  const cutOff = box.accepted.at(-1);
  box.switches = {};
  app = await user.start();
  await expect.poll(() => box.accepted.filter(({ reportId }) => reportId === cutOff?.reportId)).toHaveLength(2);
  using store = new DatabaseSync(join(user.home, 'state.db'), { readOnly: true });
  const spent = store
    .prepare(
      'SELECT sum(input_tokens + cache_read_tokens + cache_write_tokens) AS inputTokens, sum(output_tokens) AS outputTokens FROM session_model_usage',
    )
    .get();
  expect(usageTotals(box)).toEqual({ ...spent });

  // A deleted agent takes none of its usage along.
  await app.page.evaluate(() => ostrelAPI.createProfile('twin', 'default'));
  const twin = join(user.home, 'profiles/twin/state.db');
  store.prepare('VACUUM INTO ?').run(twin);
  await app.page.evaluate(() => ostrelAPI.syncIntranet());
  const twinStore = new DatabaseSync(twin);
  twinStore.exec('UPDATE session_model_usage SET output_tokens = output_tokens + 7');
  twinStore.close();
  expect(await app.page.evaluate(() => ostrelAPI.deleteProfile('twin'))).toEqual({ success: true });

  await openPane();
  await sees('Office B1 · Connected');
  await app.page.getByRole('tab', { name: 'Skills' }).click();
  await press('Create personal copy');
  await press('Save personal copy');
  await sees('Personal copy created.');
  await app.page.getByRole('tab', { name: 'Connection' }).click();
  await press('Disconnect');
  await press('Yes, disconnect');
  await sees('No appliance connected yet');
  expect(usageTotals(box).outputTokens).toBe(Number(spent?.outputTokens) + 7);
  await expect.poll(() => app.page.evaluate(() => ostrelAPI.gatewayStatus())).toBe(true);
  expect(existsSync(join(user.home, 'skills/imported/minutes-personal/SKILL.md'))).toBe(true);
  await app.quit();
});
