/**
 * The life of the package in a clean Debian: installed, started from the menu, upgraded while it runs, updated by
 * itself (with `--update`), removed. Takes root and debootstrap.
 *
 *     node scripts/try-package.ts [--update] [a folder made by package/clean-debian.sh]
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import type { Page } from 'playwright-core';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import '../peers/model/within-application.ts';
import { connect, freePort } from '../tests/application.ts';
import { buildApplication } from './build.ts';
import { serveMirrors } from './engine-mirrors.ts';
import { enterSystem, makeCleanDebian } from './package/system.ts';
import { makePackage, writeUpdateFeed } from './package.ts';

const LIMIT_MS = 10 * 60_000;
const QUESTION = 'Read the file, please';
const NOTICE = 'Maintenance tonight';

const { values, positionals } = parseArgs({ options: { update: { type: 'boolean' } }, allowPositionals: true });
const work = mkdtempSync(join(tmpdir(), 'quorvel-trial-'));
const debian = positionals[0] ?? join(work, 'debian');
const home = join(debian, 'home/person/.quorvel');
const system = enterSystem(debian);
const [port, apiPort] = [await freePort(), await freePort()];
const step = (text: string) => console.log(`${Math.round(process.uptime())} s: ${text}`);
const receipt = () => readFileSync(join(debian, 'var/lib/quorvel/first-install.json'), 'utf8');
let logOut: (() => Promise<unknown>) | undefined;

async function launch(): Promise<Page> {
  await logOut?.();
  logOut = system.launchFromMenu({ ENABLE_CDP: 1, CDP_PORT: port, OSTREL_DESKTOP_DEFAULT_API_PORT: apiPort });
  return connect(port);
}

async function say(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
}

function editJson(file: string, changes: object): void {
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...changes }));
}

/** Two versions of the online edition: the first is answered, the second lies on the second mirror. */
async function publishOnlineEdition(): Promise<string> {
  const application = join(work, 'online');
  cpSync(await buildApplication('online'), application, { recursive: true });
  const { privateKey, publicKey } = generateKeyPairSync('ed25519', {
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  });
  await serveMirrors(join(application, 'resources'), work);
  editJson(join(application, 'resources/engine-release.json'), { updateKey: publicKey });
  writeFileSync(join(work, 'announcements.json'), JSON.stringify({ announcements: [{ id: 'one', text: NOTICE }] }));
  editJson(join(application, 'package.json'), { version: '900.0.1' });
  writeUpdateFeed(makePackage(application, join(work, 'updates')), 'Better.', privateKey, publicKey);
  editJson(join(application, 'package.json'), { version: '900.0.0' });
  return makePackage(application, work);
}

async function tryUpdate(): Promise<void> {
  step('a notice from the second mirror, and an update');
  let page = await launch();
  await page.getByText(NOTICE).waitFor();
  await page.getByRole('button', { name: /重启.*更新/ }).click();
  await page.waitForEvent('close');
  page = await connect(port);
  assert.equal(await page.evaluate(() => ostrelAPI.getAppVersion()), '900.0.1');
  await page.getByRole('navigation').getByText(QUESTION).click();
  await page.getByText('The file has two lines').waitFor();
}

async function tryPackage(): Promise<void> {
  step('build');
  const offline = makePackage(await buildApplication('offline'), work);
  const online = await publishOnlineEdition();
  step('install in a clean Debian');
  if (!positionals[0]) makeCleanDebian(debian);
  await system.install(offline);
  await system.asRoot(`apt-get install -y -qq --no-install-recommends chromium-sandbox xvfb xauth libglib2.0-bin sudo
    echo 'person ALL=(ALL) NOPASSWD: ALL' >/etc/sudoers.d/person`);
  const firstReceipt = receipt();
  assert.equal(JSON.parse(firstReceipt).newInstallation, true);
  await writeFirstConfig(home);
  await system.asRoot('chown -R person: /home/person');

  step('start from the menu, install the engine, ask');
  const page = await launch();
  await page.getByRole('button', { name: '开始使用' }).click();
  await page.getByRole('button', { name: '安装 Quorvel' }).click();
  await say(page, `${QUESTION} !tool`);
  await page.getByText('The file has two lines').waitFor();

  step('upgrade while an answer streams');
  await page.evaluate(() => ostrelAPI.startGateway());
  await say(page, '!slow:15');
  const stop = page.getByRole('button', { name: '停止' });
  await stop.waitFor();
  await system.install(online);
  await stop.waitFor({ state: 'detached' });
  assert.equal(receipt(), firstReceipt);
  assert.ok(await page.evaluate(() => ostrelAPI.gatewayStatus()), 'the gateway runs');
  await page.evaluate(() => ostrelAPI.stopGateway());
  while (await page.evaluate(() => ostrelAPI.gatewayStatus())) await page.waitForTimeout(200);
  void page.evaluate(() => ostrelAPI.quitApp()).catch(() => {}); // the page may go before its answer comes
  await page.waitForEvent('close');

  if (values.update) await tryUpdate();

  step('remove');
  await logOut?.();
  await system.asRoot('apt-get purge -y -qq quorvel');
  assert.ok(!existsSync(join(debian, 'usr/lib/quorvel')), 'nothing of the program is left');
  assert.ok(existsSync(join(home, 'state.db')), 'the conversations stay');
  step('all is well');
}

try {
  const late = new Promise((_, reject) => setTimeout(reject, LIMIT_MS, new Error('The trial took too long.')));
  await Promise.race([tryPackage(), late]);
} catch (error) {
  console.error(error);
  process.exitCode = 1;
}
await logOut?.();
rmSync(work, { recursive: true, force: true, maxRetries: 5 });
process.exit();
