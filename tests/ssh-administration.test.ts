/*
 * Sets and manages things in the window, or through its `ostrelAPI`, while the application is
 * connected to an SSH host, and then reads the host's files to see that the change arrived there.
 * `read` and `write` work on the host's folder, `ssh.user.home` is the local one. All tests share
 * one host and one page and build on each other: the model that the first makes the default
 * answers in the update test and is copied into a profile later. They have to run in this order,
 * and are skipped where there is no sshd.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { buildEnginePayload } from '../scripts/engine-payload.ts';
import type { ModelApiMode } from '../src/shared/models/model-route.ts';
import { reload } from './application.ts';
import { type OverSsh, say, startOverSsh } from './over-ssh.ts';
import { hasSshd } from './ssh-host.ts';

describe.skipIf(!hasSshd)('what is set and managed on an SSH host', () => {
  let ssh: OverSsh;
  let page: Page;
  const read = (file: string) => readFileSync(ssh.far(file), 'utf8');
  function write(file: string, text: string): void {
    mkdirSync(dirname(ssh.far(file)), { recursive: true });
    writeFileSync(ssh.far(file), text);
  }

  beforeAll(async () => {
    ssh = await startOverSsh();
    page = ssh.page;
    // The texts below are English, and the page takes up the new language with the reload.
    await page.evaluate(() => ostrelAPI.setLocale('en'));
    await reload(page);
  });
  afterAll(() => ssh.stop());

  // The same text may also stand in a part of the page that is hidden, so only visible matches
  // count.
  const shown = (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();
  const press = (name: string | RegExp, within: Page | Locator = page) =>
    within.getByRole('button', { name, exact: true }).click();
  const tab = (name: string) => page.getByRole('tab', { name, exact: true }).click();

  test('a model is saved there, chosen for a chat, and made the default', async () => {
    await press(/^Management/);
    await page.getByRole('menuitem', { name: 'Providers' }).click();
    await tab('Models');
    await press('Add model');
    await page.getByLabel('Display name').fill('Second');
    await page.getByLabel('Base URL').fill(ssh.modelUrl);
    await page.getByLabel('Model ID').fill('second');
    await page.getByLabel('Display name').press('Enter');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    expect(JSON.parse(read('models.json'))).toMatchObject([{ name: 'Second', model: 'second' }]);

    await press('Chat', page.getByRole('navigation'));
    // Locators are looked up anew at each use, so both still work after Control+n has opened
    // another chat.
    const [picker, row] = [
      page.locator('.model-trigger:visible'),
      page.locator('.model-list .row', { hasText: 'Second' }),
    ];
    await picker.click();
    await row.getByRole('button').first().click();
    await say(page, 'Who are you?');
    // The practice model names itself in its answer, which shows that the chat used the chosen
    // model.
    await shown('This is second, the');
    await page.keyboard.press('Control+n');
    await picker.click();
    await row.getByRole('button', { name: /default/i }).click();
    await shown('is now the default model');
    // Choosing a model for a chat is one thing; here the default in the host's own config must
    // have changed.
    expect(read('config.yaml')).toMatch(/default: "?second/);
    await page.keyboard.press('Escape');
  });

  test('a skill is read, removed and installed again', async () => {
    // The folder is checked as well as the window: gone after "Uninstall", back after "Install".
    const skill = ssh.far('skills/writing/plain-words');
    await press('Work scenarios', page.getByRole('navigation'));
    await tab('Skills');
    await press('plain-words');
    await page.getByRole('dialog').locator('.prose p').first().waitFor();
    await press('Uninstall');
    await press('Uninstall', page.getByRole('alertdialog'));
    await shown('No skills installed yet');
    expect(existsSync(skill)).toBe(false);
    await page.getByRole('radio', { name: 'Browse (1)' }).click();
    await press('Install');
    await shown('Installed (1)');
    expect(existsSync(skill)).toBe(true);
  });

  test('the engine is updated there: a failure is told, and after a success the new one chats', async () => {
    // The record of the running gateway is read before anything is updated, to be compared after
    // the success.
    const [source, gateway] = [join(ssh.host.home, 'source'), read('gateway.pid')];
    // Gives the installed engine a version that the update has to replace; that "v0.1.0" goes from
    // the page is the sign that it did.
    write('ostrel-agent/ostrel_cli/__init__.py', 'VERSION = "0.1.0"\n');
    await page.evaluate((folder) => ostrelAPI.setEnv('OSTREL_UPDATE_SOURCE', folder, 'default'), source);
    await page.keyboard.press('Control+,');
    await press('About & Updates');
    await shown('v0.1.0');
    await press('Update engine');
    // There is no payload in `source` yet. It is built right after this, so the second try with
    // the same setting succeeds.
    await shown('The update failed.');

    await buildEnginePayload(source);
    await press('Update engine');
    await shown('The update on the host has finished.');
    await page.getByText('v0.1.0').waitFor({ state: 'detached' });
    // Another record means that the gateway was restarted and doesn't go on with the old engine's
    // code.
    expect(read('gateway.pid')).not.toBe(gateway);
    // The update belongs to the host, so no engine may turn up in the local home.
    expect(existsSync(join(ssh.user.home, 'ostrel-agent'))).toBe(false);
    await page.keyboard.press('Escape');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await page.keyboard.press('Control+n');
    await say(page, 'And now?');
    await shown('This is second, the');
  });

  test('a memory entry goes by its number, and nothing is written over that changed meanwhile', async () => {
    expect(await page.evaluate(() => ostrelAPI.addMemoryEntry('the folder is made', 'default'))).toBe(true);
    // No bit may be set for the group or for others: 0600 passes, while 0644 would leave 044.
    expect(statSync(ssh.far('memories/MEMORY.md')).mode & 0o077).toBe(0);
    // Split at the separators this gives "one", an empty entry, "three" and "four", numbered from
    // 0. So "three" is number 2, and the empty entry counts although it disappears when the file
    // is written.
    write('memories/MEMORY.md', 'one\n§\n\n§\nthree\n§\nfour');
    await page.evaluate(() => ostrelAPI.removeMemoryEntry(2, 'default', 'three'));
    expect(read('memories/MEMORY.md')).toBe('one\n§\nfour');
    // After the removal number 1 is "four". The caller still expects "three" there, so the update
    // must be refused and not overwrite the wrong entry.
    await expect(page.evaluate(() => ostrelAPI.updateMemoryEntry(1, 'new', 'default', 'three'))).rejects.toThrow();

    // The limit is set as text, and must come back as the number 99.
    await page.evaluate(() => ostrelAPI.setConfig('memory.user_char_limit', '99', 'default'));
    await page.evaluate(() => ostrelAPI.writeUserProfile('喜欢茶', 'default', ''));
    expect(await page.evaluate(() => ostrelAPI.readMemory('default'))).toMatchObject({
      memory: { content: 'one\n§\nfour' },
      user: { content: '喜欢茶', charLimit: 99 },
    });
  });

  test('keys and tools change there, and a line break sets no other variable', async () => {
    // Written as it is, the value would put a second line, OTHER=1, into the file with the
    // variables.
    await expect(page.evaluate(() => ostrelAPI.setEnv('A_KEY', 'x\nOTHER=1', 'default'))).rejects.toThrow();
    await page.evaluate(() => ostrelAPI.addCredentialPoolEntry('deepseek', 'sk-far', '', 'default'));
    await page.evaluate(() => ostrelAPI.setToolsetEnabled('web', false, 'default'));
    const tools = await page.evaluate(() => ostrelAPI.getToolsets('default'));
    // An array given to toMatchObject must also have the same length, so this proves that no other
    // toolset was switched off.
    expect(tools.filter(({ enabled }) => !enabled)).toMatchObject([{ key: 'web' }]);
    // The comment at the top of the host's config must outlive the changes made by the program.
    expect(read('config.yaml')).toMatch(/^# mine\n/);
    expect(read('auth.json')).toContain('sk-far');
    expect(existsSync(`${ssh.user.home}/auth.json`)).toBe(false);
  });

  test('MCP servers are reached through the tunnel, also after a new key and a lost line', async () => {
    // `scope` is fetched before the key changes and the line is cut, and used after both. It must
    // still be accepted then.
    const { scope } = await page.evaluate(() => ostrelAPI.listMcpServers('default'));
    const { key } = await page.evaluate(() => ostrelAPI.generateApiServerKey('default'));
    expect(read('.env')).toContain(key);
    ssh.host.cut();
    // The line comes back by itself, so the status is asked until it is true again.
    await expect.poll(() => page.evaluate(() => ostrelAPI.gatewayStatus())).toBe(true);
    const added = await page.evaluate(
      (it) => ostrelAPI.addMcpServer({ name: 'far', type: 'http', url: 'http://127.0.0.1:9/' }, 'default', it),
      scope,
    );
    expect(added).toMatchObject({ success: true });
    expect(read('config.yaml')).toContain('far');
  });

  test('a clone gets neither its source’s gateway nor its bots; deleted, it stays gone', async () => {
    // Two variables for the clone: the bot's token must stay behind, or two gateways would serve
    // one bot, while the ordinary key must come along.
    await page.evaluate(() => ostrelAPI.setEnv('TELEGRAM_BOT_TOKEN', 'hush', 'default'));
    await page.evaluate(() => ostrelAPI.setEnv('A_API_KEY', 'kept', 'default'));
    expect(await page.evaluate(() => ostrelAPI.createProfile('twin', 'default'))).toMatchObject({ success: true });
    expect(await page.evaluate(() => ostrelAPI.createProfile('twin'))).toMatchObject({ error: 'profile-exists' });
    expect(read('profiles/twin/.env')).toContain('A_API_KEY');
    // With the `m` flag `^` matches at each line, so no variable with one of these prefixes may
    // stand anywhere in the file.
    expect(read('profiles/twin/.env')).not.toMatch(/^(API_SERVER|TELEGRAM)_/m);
    await page.evaluate(() => ostrelAPI.setProfileColor('twin', '#3498DB'));
    // "second" and the one skill come from the default profile as the tests above left it. The
    // list must have exactly these two, so a test that creates a further profile has to come
    // later.
    expect(await page.evaluate(() => ostrelAPI.listProfiles())).toMatchObject([
      { id: 'default', gatewayRunning: true },
      { id: 'twin', model: 'second', color: '#3498DB', skillCount: 1, gatewayRunning: false },
    ]);
    // The bracket is never closed, so the config can't be parsed. A clone of it must fail without
    // leaving a folder.
    write('profiles/twin/config.yaml', 'model: [torn\n');
    expect(await page.evaluate(() => ostrelAPI.createProfile('half', 'twin'))).toMatchObject({ success: false });
    expect(existsSync(ssh.far('profiles/half'))).toBe(false);
    expect(await page.evaluate(() => ostrelAPI.deleteProfile('twin'))).toEqual({ success: true });
    // A late write must not bring the folder of the deleted profile back.
    await expect(page.evaluate(() => ostrelAPI.addMemoryEntry('late', 'twin'))).rejects.toThrow();
    expect(existsSync(ssh.far('profiles/twin'))).toBe(false);
  });

  test('a copy whose line is lost while it is made has none of its source’s bots', async () => {
    const { launcher, home, cut } = ssh.host;
    const usual = readFileSync(launcher, 'utf8');
    // Appended to the launcher, this holds back the end of a clone: it leaves the file "made" as a
    // sign, sleeps a second and then exits with the status of the engine. For that the `exec` has
    // to go, as the shell would not get past it.
    const slow = 'case "$*" in *--clone-from*) touch "$HOME/made"; sleep 1 ;; esac; exit $end';
    writeFileSync(launcher, `${usual.replace('exec ', '')}end=$?\n${slow}\n`);
    await page.evaluate(() => ostrelAPI.setEnv('TELEGRAM_BOT_TOKEN', 'hush', 'default'));
    // Not awaited yet, because the line is to be cut while the profile is being made.
    const made = page.evaluate(() => ostrelAPI.createProfile('late', 'default'));
    await expect.poll(() => existsSync(join(home, 'made'))).toBe(true);
    // Proves that the cut comes in time: the copy exists and still has the token of its source.
    expect(read('profiles/late/.env')).toContain('hush');
    cut();
    expect(await made).toMatchObject({ success: false });
    // The window was told of a failure, yet the token must go. The host has to finish this without
    // the line, so the file is polled.
    await expect.poll(() => read('profiles/late/.env')).not.toContain('hush');
    writeFileSync(launcher, usual);
  });

  test('the default model: a plain name becomes a block, and a key goes to no foreign address', async () => {
    // Here `model` is a plain value, not a block with provider and address as its keys.
    write('profiles/plain/config.yaml', '# above\nmodel: old\n');
    const choose = (provider: string, model: string, url: string, mode?: ModelApiMode) =>
      page.evaluate((it) => ostrelAPI.setModelConfigDetailed(it.provider, it.model, it.url, 'plain', it.mode), {
        provider,
        model,
        url,
        mode,
      });
    expect(await choose('deepseek', 'one', '', 'chat_completions')).toMatchObject({ ok: true });
    // The block must replace the old line. A second `model:` would make the key a duplicate.
    expect(read('profiles/plain/config.yaml').match(/^model:/gm)).toHaveLength(1);
    // Without a mode, the one saved for the same model is kept; with another model, as in the next
    // line, it must not be carried over.
    expect((await choose('deepseek', 'one', '')).authoritativeConfig?.apiMode).toBe('chat_completions');
    expect((await choose('deepseek', 'two', '')).authoritativeConfig?.apiMode).toBeUndefined();
    // The provider is a known one but the address isn't its own, so its key would go to a
    // stranger. The refusal changes nothing: the list below still has "two" alone.
    await expect(choose('deepseek', 'three', 'https://elsewhere.example')).rejects.toThrow('unsafe-model-route');
    expect(await page.evaluate(() => ostrelAPI.listModels('plain'))).toMatchObject([{ model: 'two' }]);
  });

  test('the host’s logs are read, and a skill’s text only from its folder', async () => {
    // Of the three lines the last two are asked for, so "b" and "c" come back.
    write('logs/errors.log', 'a\nb\nc');
    expect(await page.evaluate(() => ostrelAPI.readLogs('errors.log', 2))).toMatchObject({ content: 'b\nc' });
    // The application's own log stays local, even while it is connected to a host.
    expect((await page.evaluate(() => ostrelAPI.readLogs('desktop.log'))).path).toContain(ssh.user.home);
    // The path begins with the skills folder but leaves it through "..". The revision is fetched
    // freshly, so an outdated one can't be the reason for the refusal.
    const outside = page.evaluate(
      async (path) => {
        const { identityRevision } = await ostrelAPI.getConnectionConfig();
        return ostrelAPI.getSkillContent(path, identityRevision, 'default');
      },
      `REMOTE:${ssh.far('skills')}/../ostrel-agent/skills/writing/plain-words`,
    );
    await expect(outside).rejects.toThrow('skill-environment-changed');
  });

  test('an update that the patch doesn’t fit says so; the gateway is restarted all the same, on the legacy road too', async () => {
    // Renames a route in the engine's server, so that the patch no longer finds the code it
    // expects.
    const server = 'ostrel-agent/ostrel_cli/web_server.py';
    write(server, read(server).replace('/api/model/set', '/api/model/other'));
    await page.evaluate(() => ostrelAPI.setEnv('OSTREL_UPDATE_SOURCE', '', 'default'));
    const first = read('gateway.pid');
    await page.keyboard.press('Control+,');
    await press('About & Updates');
    await press('Update engine');
    await shown('Dashboard compatibility check needs attention.');
    const second = read('gateway.pid');

    await page.evaluate(() => ostrelAPI.setConnectionChatTransports('auto', 'legacy'));
    expect(await page.evaluate(() => ostrelAPI.runOstrelUpdate())).toEqual({ success: true });
    // Three different records are three gateways: the one before, and one after each update. Had
    // either update left its gateway running, the set would be smaller.
    expect(new Set([first, second, read('gateway.pid')]).size).toBe(3);
  });
});
