import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { createUser } from './application.ts';

let user: Awaited<ReturnType<typeof createUser>>;
beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
});
afterAll(() => user.remove());

function storedPrompts(): string[] {
  // Opened afresh for each call and closed by "using" on return, so polling sees new rows and
  // holds nothing open.
  using db = new DatabaseSync(join(user.home, 'state.db'), { readOnly: true });
  const rows = db.prepare("SELECT content FROM messages WHERE role = 'user' ORDER BY id").all();
  return rows.map(({ content }) => String(content));
}

test('a file that an older engine’s dashboard doesn’t take goes through the gateway, once, whenever that dies', async () => {
  const { page, quit } = await user.start({ OSTREL_STANDIN: 'serve:no-attach' });
  const stop = page.getByRole('button', { name: '停止' });
  const killGateway = () =>
    process.kill(JSON.parse(readFileSync(join(user.home, 'gateway.pid'), 'utf8')).pid, 'SIGKILL');
  async function sendWithFile(text: string) {
    // No stop button means that no answer is running, so each file is sent from an idle chat.
    await expect.poll(() => stop.count()).toBe(0);
    await page.getByRole('textbox').fill(text);
    const file = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('milk') };
    await page.locator('input[type=file]').last().setInputFiles(file);
    await page.getByRole('textbox').press('Enter');
  }

  await sendWithFile('First !tool');
  await page.getByRole('main').getByText('The file has two lines').waitFor();
  await page.getByRole('navigation').getByRole('listitem').filter({ hasText: 'First !tool' }).waitFor();
  killGateway();
  await sendWithFile('Second !slow:60');
  await expect.poll(storedPrompts).toHaveLength(2);
  // The second answer is a slow one, so this kill follows the storing of its prompt, not the end
  // of its text.
  killGateway();
  await sendWithFile('Third !tool');
  // Counted from 0: the first message gave one such answer, the second none, so index 1 belongs to
  // the third.
  await page.getByRole('main').getByText('The file has two lines').nth(1).waitFor();

  const inFile = '\n\n<file name="notes.txt" mime="text/plain">\nmilk\n</file>';
  expect(storedPrompts()).toEqual(['First !tool', 'Second !slow:60', 'Third !tool'].map((text) => text + inFile));
  await quit();
});
