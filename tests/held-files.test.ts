import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { SESSION_FILE_NAME } from '../src/main/roots/index.ts';
import { onWindows } from './on-windows.ts';
import { canGoOnline, createOnlineUser, signIn } from './online.ts';

// Only Windows lets a program keep all others from a file.
test.skipIf(!onWindows || !canGoOnline)(
  'each settings file can be held for a moment, and nothing is lost',
  async () => {
    const user = await createOnlineUser();
    onTestFinished(() => user.remove());
    const log = join(dirname(user.home), 'held.log');
    const start = () => user.start({ HELD_LOG: log });

    const first = await start();
    await signIn(first.page, '13800000001');
    await first.page.locator('.login-gate').waitFor({ state: 'detached' });
    await first.page.evaluate(async () => {
      await ostrelAPI.setLocale('en');
      await ostrelAPI.setAutoUpgradeEnabled(false);
      await ostrelAPI.setConfig('display.compact', true);
      await ostrelAPI.setEnv('GROQ_API_KEY', 'gsk_0123456789abcdef');
      await ostrelAPI.addModel('Mine', 'groq', 'mine-1', '');
      await ostrelAPI.createProfile('helper', 'default');
      await ostrelAPI.setProfileColor('helper', '#112233');
    });
    await first.quit();

    const { page } = await start();
    const found = await page.evaluate(async () => ({
      isSignedIn: (await ostrelAPI.authStatus()).loggedIn,
      locale: await ostrelAPI.getLocale(),
      upgrades: await ostrelAPI.getAutoUpgradeEnabled(),
      setting: await ostrelAPI.getConfig('display.compact'),
      keys: await ostrelAPI.getEnv('helper'),
      models: (await ostrelAPI.listModels()).map(({ name }) => name),
      agents: (await ostrelAPI.listProfiles()).map(({ name, color }) => [name, color]),
    }));
    expect(found).toMatchObject({ isSignedIn: true, locale: 'en', upgrades: false, setting: 'true' });
    expect(found.keys).toHaveProperty('GROQ_API_KEY');
    expect(found.models).toEqual(expect.arrayContaining(['Practice', 'Mine']));
    expect(found.agents).toContainEqual(['helper', '#112233']);

    void page.evaluate(() => ostrelAPI.authLogout()).catch(() => {}); // the page goes before its answer comes
    await user.relaunched(page);
    expect(existsSync(join(user.home, SESSION_FILE_NAME))).toBe(false);

    const lines = readFileSync(log, 'utf8').split('\n');
    expect(lines.filter((line) => line.startsWith('held: ')).length).toBeGreaterThan(20);
    expect(lines.filter((line) => line.startsWith('failed: '))).toEqual([]);
  },
);
