/*
 * Follows one profile through a series of edits to its `.env`, the desktop proxy and its secret
 * command, and checks which parts are then reported as changed. Each step compares the record of
 * an earlier start with the present state, and a new start sets the baseline for the next step.
 * The order therefore matters: an edit without a new start would still be reported later on.
 */
import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { findDesktopProxiesWith, loadCommandSecrets, prepareProfileForStart } from '../engine-files/index.ts';
import { changedSettings, readGivenSettings, settingsNow, settingsToGive } from './given-settings.ts';
import { openProfile } from './profile.fixture.ts';

const SECRET = 'sk-0123456789abcdef';
/**
 * JSON is also valid YAML, so this text can serve as the config file. The command is Node itself,
 * running the given source.
 */
const vault = (source: string) => JSON.stringify({ secrets: { command: [process.execPath, '-e', source] } });

test('what a process read at its start is told from what it would read now, and holds no secret', async () => {
  using profile = openProfile({ env: { A_KEY: SECRET, TELEGRAM_BOT_TOKEN: SECRET } });
  // Proxy variables of the machine that runs the test would otherwise get into the proxy
  // fingerprint.
  for (const name of ['http_proxy', 'https_proxy', 'all_proxy', 'no_proxy'])
    for (const spelling of [name, name.toUpperCase()]) vi.stubEnv(spelling, '');
  const [env, config] = [join(profile.home, '.env'), join(profile.home, 'config.yaml')];
  const started = async () => {
    await prepareProfileForStart();
    const given = settingsToGive('default');
    // The record has to survive being stored as JSON and read back.
    expect(readGivenSettings(JSON.parse(JSON.stringify(given)))).toEqual(given);
    expect(JSON.stringify(given)).not.toContain(SECRET);
    return given;
  };
  const changed = (given: Awaited<ReturnType<typeof started>>) => changedSettings(given, settingsNow('default'));

  let given = await started();
  // A remark, an empty value and the application's own variable are all left out of the
  // fingerprint.
  appendFileSync(env, `# a remark\nEMPTY_KEY=\nQUORVEL_INSTALL_ID=id\n`);
  expect([changed(given), changed(await started())]).toEqual([[], []]);
  appendFileSync(env, `B_KEY=${SECRET}\n`);
  expect(changed(given)).toEqual(['keys']);
  given = await started();
  // QUORVEL_BYOK_ names are the exception to that: they hold the user's keys and count.
  appendFileSync(env, `QUORVEL_BYOK_DEEPSEEK_API_KEY=${SECRET}\n`);
  expect(changed(given)).toEqual(['keys']);
  given = await started();
  appendFileSync(env, `SLACK_BOT_TOKEN=${SECRET}\n`);
  expect(changed(given)).toEqual(['messengers']);

  given = await started();
  const route = 'PROXY proxy.example:8080';
  findDesktopProxiesWith(async () => ({ http: route, https: route, except: ['b.lan', 'a.lan'] }));
  const proxied = await started();
  expect(changed(given)).toEqual(['proxy']);
  // The same exceptions in another order give the same fingerprint.
  findDesktopProxiesWith(async () => ({ http: route, https: route, except: ['a.lan', 'b.lan'] }));
  expect([changed(await started()), changed(proxied)]).toEqual([[], []]);

  writeFileSync(config, vault('process.exitCode = 1'));
  given = await started();
  expect(changed(given)).toEqual([]);
  writeFileSync(config, vault(`console.log('C_KEY=' + Math.random())`));
  expect(changed(given)).toEqual([]); // not asked yet
  await loadCommandSecrets();
  expect(changed(given)).toEqual(['secrets']);
  given = await started();
  // Asking again prints another random value under the same name, C_KEY. That counts just when
  // values are compared, too.
  await loadCommandSecrets('default', 0);
  expect(changed(given)).toEqual([]);
  expect(changedSettings(given, settingsNow('default'), { withSecretValues: true })).toEqual(['secrets']);
});

// The last two cases are partial records: one lacks the secrets, the other has a number as a
// secret and no other parts.
test.each([undefined, null, 'x', {}, { keys: 'a', messengers: 'b', proxy: 'c' }, { secrets: { A: 1 } }])(
  '%j in a record tells nothing of the settings',
  (stored) => expect(readGivenSettings(stored)).toBeUndefined(),
);
