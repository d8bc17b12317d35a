/*
 * Reads, renames and deletes conversations in the window while they are stored in a database on
 * the SSH host. The test opens that database directly as well: to add conversations, to look at
 * the titles that are left, and to make a deletion slow. The tests run in order on the rows made
 * in beforeAll. The one that cuts the line restarts the application and replaces `page`, which the
 * helpers therefore read at each call.
 */
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { reload } from './application.ts';
import { type OverSsh, say, startOverSsh } from './over-ssh.ts';
import { hasSshd } from './ssh-host.ts';

describe.skipIf(!hasSshd)('the conversations of an SSH host in the window', () => {
  let ssh: OverSsh;
  let page: Page;
  let db: DatabaseSync;
  const row = (words: string) => page.getByRole('navigation').getByRole('listitem').filter({ hasText: words });
  // A question may be shown with either role, so both are accepted.
  const dialog = () => page.getByRole('alertdialog').or(page.getByRole('dialog'));
  const confirm = () => dialog().getByRole('button', { name: '删除', exact: true }).click();
  const titles = () =>
    db
      .prepare('SELECT title FROM sessions ORDER BY title')
      .all()
      .map(({ title }) => title);

  async function inMenuOf(words: string, entry: string): Promise<void> {
    await row(words).click({ button: 'right' });
    await page.getByRole('menuitem', { name: entry }).click();
  }

  // BEGIN IMMEDIATE asks for the write lock, and COMMIT gives it back at once. How long it waits
  // before it fails depends on the busy_timeout of this connection, which is 0 when the function
  // is used below.
  function isWrittenTo(): boolean {
    try {
      db.exec('BEGIN IMMEDIATE; COMMIT');
      return false;
    } catch {
      return true; // Somebody holds the lock.
    }
  }

  beforeAll(async () => {
    ssh = await startOverSsh();
    page = ssh.page;
    await say(page, 'Roses need pruning');
    await page.getByRole('main').getByText('This is practice, the').waitFor();
    db = new DatabaseSync(ssh.far('state.db'), { timeout: 10_000 });
    db.exec(
      `INSERT INTO sessions (id, source, title, started_at) VALUES ('long', 'desktop', 'Meadow', 1), ('cut', 'desktop', 'Doubt', 1)`,
    );
    const add = db.prepare(
      `INSERT INTO messages (session_id, role, content, timestamp, tool_name) VALUES ('long', ?, ?, 2, ?)`,
    );
    add.run('user', 'Count the flowers', null);
    // 200,000 emoji are 400,000 UTF-16 units, so a page boundary could fall inside a pair and
    // spoil it. The last one is a different flower, so that a lost end is noticed.
    add.run('tool', `${'🌹'.repeat(199_999)}🌷`, 'terminal');
    await reload(page);
  });
  afterAll(async () => {
    db?.close();
    await ssh.stop();
  });

  test('a tool result of 200,000 emoji is read page by page', async () => {
    await row('Meadow').click();
    const pages = page.locator('.block:visible');
    await page.getByText('Count the flowers').waitFor();
    // Opens what is folded, one part after the other, until the result itself can be seen.
    while (!(await pages.count())) await page.locator('.transcript:visible [aria-expanded=false]').first().click();
    let read = '';
    // The status has to begin with the number before the text is read, or the previous page could
    // be read twice. There is nothing to turn to after the fourth.
    for (let number = 1; number <= 4; number++) {
      await pages
        .getByRole('status')
        .filter({ hasText: new RegExp(`^${number}`) })
        .waitFor();
      read += await pages.locator('pre').textContent();
      if (number < 4) await pages.locator('footer button').last().click();
    }
    // Compared by hand, so that a failure prints "false" and not two huge strings.
    expect(read === `${'🌹'.repeat(199_999)}🌷`).toBe(true);
  });

  test('one is renamed and deleted there', async () => {
    await inMenuOf('Roses', '重命名');
    await page.keyboard.type('Garden');
    await page.keyboard.press('Enter');
    await expect.poll(titles).toEqual(['Doubt', 'Garden', 'Meadow']);
    await inMenuOf('Garden', '删除');
    await confirm();
    await row('Garden').waitFor({ state: 'detached' });
    await expect.poll(titles).toEqual(['Doubt', 'Meadow']);
  });

  test('a deletion whose line is cut is unknown, and held until the next start', async () => {
    // Takes seconds, and then fails: the conversation stays, which the application can't know.
    db.exec(`CREATE VIEW slow AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 10000000) SELECT max(i) FROM n;
      CREATE TRIGGER slowly BEFORE DELETE ON sessions BEGIN SELECT * FROM slow; SELECT RAISE(ABORT, 'no'); END;
      PRAGMA busy_timeout = 0`);
    await inMenuOf('Doubt', '删除');
    await confirm();
    // The line may be cut only once the deletion is really running on the host, which the held
    // lock shows.
    await expect.poll(isWrittenTo).toBe(true);
    ssh.host.cut();
    await dialog().getByText('没能核实删除的结果').waitFor();
    // The slow deletion still holds the lock, so this has to wait for it, for up to a minute.
    // Without the trigger the deletion after the restart can succeed.
    db.exec('PRAGMA busy_timeout = 60000; DROP TRIGGER slowly');

    // The result of the first deletion is not known, so until the next start the conversation can
    // be neither deleted again nor changed.
    const again = () => page.evaluate(() => ostrelAPI.deleteSessions(['cut'], 'default'));
    await expect(again()).rejects.toThrow('session-deletion-in-progress');
    await expect(page.evaluate(() => ostrelAPI.setSessionContextFolder('cut', '/tmp', 'default'))).rejects.toThrow(
      'in-progress',
    );
    await ssh.application.quit();
    ({ page } = await ssh.start());
    // One deleted row shows that the conversation was still there, and that the restart has lifted
    // the hold.
    expect(await again()).toEqual({ requested: 1, deleted: 1 });
  });

  test('one that begins with a skill is called what was typed, though no engine is installed here', async () => {
    await page.keyboard.press('Control+n');
    await say(page, '/plain-words Utilise it');
    await row('/plain-words Utilise it').waitFor();
    // After the reload the title comes from what was stored, not from what was just typed.
    await reload(page);
    await row('/plain-words Utilise it').click();
    await page.getByRole('main').getByText('/plain-words Utilise it').filter({ visible: true }).waitFor();
  });
});
