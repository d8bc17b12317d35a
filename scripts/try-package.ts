/**
 * The life of a package with another maker's engine in a clean Debian: installed, started from the menu, asked, replaced
 * by the next release, removed. With `--update` it is also upgraded while it runs, and updates itself. Takes root and
 * debootstrap; where it can't be held, it says SKIPPED.
 *
 *     npm run try-package -- [--update] [a folder made by package/trial/clean-debian.sh, to start from a copy]
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { parseArgs } from 'node:util';
import { readRelease } from './engine-release.ts';
import { askWho, tryNextRelease } from './package/trial/next-release.ts';
import { packageWithEngine } from './package/trial/other-engine.ts';
import {
  ANSWER,
  button,
  DATA,
  DESKTOP_PACKAGES,
  gatewayRuns,
  logIn,
  QUESTION,
  say,
  step,
} from './package/trial/person.ts';
import { createMaker } from './package/trial/releases.ts';
import {
  bootSystem,
  checkMachine,
  interruption,
  makeCleanDebian,
  NoTrial,
  type System,
} from './package/trial/system.ts';
import { tryUpdates } from './package/trial/updates.ts';
import { tryUpgrade } from './package/trial/upgrade.ts';

/**
 * Positionals have to be allowed explicitly, or parseArgs would throw at the folder. An unknown
 * option still throws, here, before any working folder exists.
 */
const { values, positionals } = parseArgs({ options: { update: { type: 'boolean' } }, allowPositionals: true });
const work = mkdtempSync(join(tmpdir(), 'quorvel-trial-'));
const debian = join(work, 'debian');
/**
 * Kept outside tryPackage so that the code after a failure can still read the session's log and
 * shut the system down. It stays undefined until bootSystem has resolved, hence the `?.` further
 * down.
 */
let booted: System | undefined;

async function tryPackage(): Promise<void> {
  checkMachine();
  step('make the package, and a clean Debian');
  const [prepared] = positionals;
  // Both run side by side when the Debian is made anew. With a prepared folder, cp blocks the
  // process until the copy is done; `/.` copies what is in the folder rather than the folder
  // itself, and `-a` keeps owners, modes and links.
  const [offline] = await Promise.all([
    packageWithEngine(work, '3.0.0', '1.0.0'),
    prepared ? execFileSync('cp', ['-a', `${prepared}/.`, debian]) : makeCleanDebian(debian),
  ]);
  booted = await bootSystem(debian);
  const system = booted;

  step('install');
  copyFileSync(offline, system.path('/tmp/quorvel.deb'));
  await system.install('/tmp/quorvel.deb', ...DESKTOP_PACKAGES);
  // A function, since the receipt is read again after the package was replaced and must then be
  // the same text, character for character.
  const receipt = () => readFileSync(system.path('/var/lib/quorvel/first-install.json'), 'utf8');
  const firstReceipt = receipt();
  assert.equal(JSON.parse(firstReceipt).newInstallation, true);

  step('start from the menu, install the engine, ask');
  const person = await logIn(system);
  const page = await person.startFromMenu();
  await button(page, 'welcome.getStarted').click();
  await button(page, 'install.confirmInstallBtn').click();
  await say(page, `${QUESTION} !tool`);
  await page.getByRole('main').getByText(ANSWER).waitFor();
  // The answer's text can be there while its turn still runs. Only when this button has gone is
  // the next question asked.
  await page.getByRole('button', { name: '停止' }).waitFor({ state: 'detached' });
  await askWho(page, 'Brightwell 3.0.0');

  // Reads the engine's folder under `work`, so it can't move ahead of packageWithEngine.
  const maker = values.update ? await createMaker(work, readRelease(join(work, 'engine-3.0.0'))) : undefined;
  // The page is still open here, which is what makes it an upgrade of a running application.
  // tryUpdates comes after quitting and is given the person instead of a page.
  if (maker) await tryUpgrade(system, page, maker.pack('900.0.0'));
  await person.quit(page);
  if (maker) await tryUpdates(system, person, maker);
  else {
    step('the next release');
    copyFileSync(await packageWithEngine(work, '3.1.0', '1.1.0'), system.path('/tmp/next.deb'));
    await system.asRoot('apt-get install -y -q /tmp/next.deb');
    await tryNextRelease(person, 'Brightwell 3.1.0');
    assert.ok(await gatewayRuns(system));
  }
  assert.equal(receipt(), firstReceipt, 'only a first installation writes the receipt');

  step('remove');
  await system.asRoot('apt-get purge -y -q quorvel');
  assert.ok(!(await gatewayRuns(system)), 'nobody answers messengers any more');
  for (const path of ['/usr/lib/quorvel', '/usr/bin/quorvel', '/var/lib/quorvel'])
    assert.ok(!existsSync(system.path(path)), `${path} is gone`);
  // `using` closes the database when the function ends, also if the assertion below throws, and so
  // before the system is shut down. The file is read after the purge, to show that people's own
  // data outlives the package.
  using store = new DatabaseSync(system.path(`${DATA}/state.db`), { readOnly: true });
  assert.ok(store.prepare('SELECT 1 FROM messages WHERE content LIKE ?').get(`%${ANSWER}%`), 'the conversation stays');
  step('all is well');
}

try {
  // The race doesn't stop the loser: after an interruption tryPackage may still be running.
  await Promise.race([tryPackage(), interruption(40)]);
} catch (error) {
  if (error instanceof NoTrial) console.warn(`SKIPPED: the trial of the package, since ${error.message}`);
  else {
    console.error(error);
    // Without the catch, a failure to read the log would skip the exit code and the shutdown
    // below. `|| true` lets a missing log pass.
    console.error(await booted?.asRoot(`tail -n 40 /tmp/session.log || true`).catch(String));
    process.exitCode = 1;
  }
}
await booted?.shutDown();
// At the very end, when a debootstrap that was interrupted no longer writes there.
process.once('exit', () => rmSync(work, { recursive: true, force: true, maxRetries: 5 }));
// Work that lost the race could keep the process alive, so it is ended here, with the exit code
// set above.
process.exit();
