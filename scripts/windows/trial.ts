/** What the user of a fresh Windows does with the installer: from the first start to the removal. */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { askWho, tryNextRelease } from '../package/trial/next-release.ts';
import { packageWithEngine } from '../package/trial/other-engine.ts';
import { ANSWER, button, QUESTION, say, startGateway, step, text, until } from '../package/trial/person.ts';
import type { Windows } from './machine.ts';
import { logIn, PROGRAMS, RECEIPT, type User } from './user.ts';

/**
 * The answer's text can be there before the stream ends. The stop button goes away only then, so
 * the next step doesn't start in the middle of an answer.
 */
async function ask(page: Page, question: string): Promise<void> {
  await say(page, `${question} !tool`);
  await page.getByRole('main').getByText(ANSWER).last().waitFor();
  await page.getByRole('button', { name: text('chat.stop') }).waitFor({ state: 'detached' });
}

/** The user's life with the package of another maker's engine, which is made in `work`. */
export async function tryInstaller(windows: Windows, work: string, goOn?: (user: User, page: Page) => Promise<void>) {
  step('make the installer');
  const signer = join(work, 'sign');
  // This signer signs nothing: it adds the path that it gets to a list beside itself, which later
  // tells what would have been signed.
  writeFileSync(signer, `#!/bin/sh\necho "$1" >>"${signer}.list"\n`, { mode: 0o755 });
  const packed = (engine: string, version: string) =>
    packageWithEngine(work, engine, version, '--windows', '--quick', '--sign', signer);
  const installer = await packed('3.0.0', '1.0.0');
  const signed = readFileSync(`${signer}.list`, 'utf8');
  // The list has one path on each line, and the flag `m` lets `$` match at the end of any of them.
  // The names cover the program, a native module, a plug-in of nsis and the finished installer,
  // which are signed at different points.
  for (const name of ['quorvel.exe', 'msvc.node', 'System.dll', 'setup.exe'])
    assert.match(signed, new RegExp(`${name}$`, 'm'));
  const user = await logIn(windows);

  step('install');
  await user.install(installer);
  // Read anew at each call, so that the text from the first installation can be compared with what
  // is there after the later ones.
  const receipt = () => readFileSync(windows.drive(RECEIPT), 'utf8');
  const firstReceipt = receipt();
  assert.equal(JSON.parse(firstReceipt).newInstallation, true);

  step('start from the menu, install the engine, ask');
  const page = await user.startFromMenu();
  await button(page, 'welcome.getStarted').click();
  await button(page, 'install.confirmInstallBtn').click();
  await ask(page, QUESTION);
  await askWho(page, 'Brightwell 3.0.0');

  step('the gateway');
  await startGateway(page);
  assert.equal(await page.evaluate(() => ostrelAPI.stopGateway()), true);

  // `goOn` takes the place of the quit and the next release. The checks of receipt and removal
  // follow in both cases, so it must leave Quorvel installed.
  if (goOn) await goOn(user, page);
  else {
    await user.quit(page);
    step('the next release');
    await user.install(await packed('3.1.0', '1.1.0'));
    await tryNextRelease(user, 'Brightwell 3.1.0');
    assert.ok(await user.gatewayRuns());
  }
  assert.equal(receipt(), firstReceipt, 'only a first installation writes the receipt');

  step('remove');
  // The file lies among the program's own, so a removal that simply deleted the whole folder would
  // be noticed.
  const own = `${PROGRAMS}/resources/own notes.txt`;
  writeFileSync(windows.drive(own), 'mine');
  await user.remove();
  // That the uninstaller's call has returned isn't taken as proof; both files are polled for until
  // they are gone.
  await until(
    'the program is gone',
    () => !user.has(`${PROGRAMS}/quorvel.exe`) && !user.has(`${PROGRAMS}/uninstall.exe`),
  );
  assert.ok(!(await user.gatewayRuns()), 'nobody answers messengers any more');
  const left = await windows.asRoot(`find '${join('/root/.wine/drive_c', PROGRAMS)}' -type f`);
  // `find` lists files alone, so empty folders that stay behind don't count.
  assert.deepEqual(left.split('\n'), [join('/root/.wine/drive_c', own)], "only the user's own file stays");
  rmSync(windows.drive(PROGRAMS), { recursive: true });
  // `using` closes the database when the function ends, also if the assertion fails. The data
  // folder lies outside the program's, and has to outlive it.
  using store = new DatabaseSync(join(user.data, 'state.db'), { readOnly: true });
  assert.ok(store.prepare('SELECT 1 FROM messages WHERE content LIKE ?').get(`%${ANSWER}%`), 'the conversation stays');
}
