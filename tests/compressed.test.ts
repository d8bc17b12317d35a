import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { createEngineStore } from '../src/main/history/engine-store.fixture.ts';
import { createUser } from './application.ts';
import { choosePath } from './chooser.ts';

let user: Awaited<ReturnType<typeof createUser>>;

beforeAll(async () => {
  user = await createUser();
  const team = join(user.home, 'profiles/team');
  mkdirSync(team, { recursive: true });
  await Promise.all([writeFirstConfig(user.home), writeFirstConfig(team), installEngine(user.home)]);
  writeFileSync(join(user.home, 'active_profile'), 'team');
  writeFileSync(join(user.home, 'desktop.json'), '{"locale": "en"}');

  const store = createEngineStore(team);
  const talk = (session: string, words: string[]) => {
    for (const text of words) {
      store.message(session, 'user', text);
      store.message(session, 'assistant', `You said: ${text}`);
    }
  };
  store.session('first', { title: 'Animals', end_reason: 'compression', ended_at: 1200 });
  talk('first', ['Where do quokkas live?', ...Array.from({ length: 90 }, (_, n) => `Animal number ${n}`)]);
  store.session('last', { title: 'Animals', parent_session_id: 'first', started_at: 1200 });
  const summary = '[CONTEXT COMPACTION — REFERENCE ONLY] Earlier turns were compacted.\n\nWe spoke of animals.';
  store.message('last', 'user', summary);
  talk('last', ['And wombats?']);
  store.close();
});
afterAll(() => user.remove());

test('the first words of a compressed conversation are found, read and exported, and the engine isn’t told them', async () => {
  const { page } = await user.start();
  const transcript = page.locator('.transcript:visible');
  const earlier = page.getByRole('button', { name: 'Show earlier messages' });
  await page.getByRole('navigation').getByText('Animals').waitFor();
  await page.keyboard.press('Control+k');
  await page.getByRole('searchbox').fill('quokkas');
  await page.locator('.history .result', { hasText: 'Where do quokkas live?' }).getByText('Animals').click();
  await transcript.getByText('And wombats?', { exact: true }).waitFor();
  await earlier.click();
  await transcript.getByText('You said: Animal number 89').waitFor();
  await earlier.waitFor({ state: 'detached' });
  await page.keyboard.press('Home');
  await transcript.getByText('Where do quokkas live?', { exact: true }).waitFor();

  await page.getByRole('textbox').fill('And emus? !tool');
  await page.keyboard.press('Enter');
  await transcript.getByText('The file has two lines').waitFor();
  const stored = await page.evaluate(() => ostrelAPI.getSessionMessages('last', 'team'));
  expect(JSON.stringify(stored)).not.toContain('quokkas');

  await page.getByRole('navigation').getByText('Animals').click({ button: 'right' });
  const folder = join(dirname(user.home), 'exports');
  mkdirSync(folder);
  await choosePath(page, () => page.getByRole('menuitem', { name: 'Export record' }).click(), folder);
  await page.locator('.toast.ok').waitFor();
  const [file = ''] = readdirSync(folder);
  const exported = readFileSync(join(folder, file), 'utf8');
  for (const words of ['Where do quokkas live?', 'And emus? !tool']) {
    expect(exported.split(`\n\n${words}\n`), words).toHaveLength(2);
  }
});
