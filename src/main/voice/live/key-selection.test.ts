/*
 * Runs the choice of a key through a table of configurations, then checks the configured live
 * model and the address that keys are sent to. The table's cases share one small environment and
 * one account, openai with the model gpt, and state just what differs from these. An expected
 * value is either the key itself or the reason for refusing.
 */
import { expect, test } from 'vitest';
import { serviceAddress } from '../service.ts';
import { configuredLiveModel, selectVoiceCredential } from './key-selection.ts';

const OFFICIAL = 'https://api.openai.com/v1';
/**
 * The blanks around the first value are meant: the cases expect "sk-env", so they also prove the
 * trimming.
 */
const ENV: Record<string, string> = {
  OPENAI_API_KEY: ' sk-env ',
  MY_WORK_API_KEY: 'sk-work',
  OTHER_API_KEY: 'sk-other',
};
const row = (more = {}) => ({ name: 'openai', base_url: OFFICIAL, model: 'gpt', key_env: 'OPENAI_API_KEY', ...more });
const rows = (...custom_providers: object[]) => ({ custom_providers });
/**
 * Yields the reference as a user writes it in the configuration, for example ${MY_WORK_API_KEY};
 * the backslash keeps the first brace literal.
 */
const reference = (name: string) => `$\{${name}}`;

test.each<[string, Record<string, unknown>, object, string]>([
  ['the model block alone', { model: { provider: 'openai', default: 'gpt' } }, {}, 'sk-env'],
  ['a chat’s own model beside another default', { model: { provider: 'deepseek' } }, { baseUrl: OFFICIAL }, 'sk-env'],
  ['a chat’s own model beside a default of OpenAI', { model: { provider: 'openai', default: 'other' } }, {}, 'sk-env'],
  [
    'a chat that follows "openai" elsewhere',
    { model: { provider: 'openai', base_url: 'http://127.0.0.1/v1', default: 'gpt' } },
    {},
    'provider-not-found',
  ],
  [
    'a map of providers',
    { providers: { openai: { api: OFFICIAL, models: { gpt: {} }, api_key: 'sk-own' } } },
    {},
    'sk-own',
  ],
  [
    'a name written loosely',
    rows(row({ name: 'Custom:OpenAI ' })),
    { baseUrl: `${OFFICIAL.toUpperCase()}/` },
    'sk-env',
  ],
  [
    'a variable of its own',
    rows(row({ name: 'My work', api_key: reference('MY_WORK_API_KEY') })),
    { provider: 'custom:my work' },
    'sk-work',
  ],
  ['a key of another form', rows(row({ api_key: 'abc' })), {}, 'sk-env'],
  ['another’s variable', rows(row({ api_key: reference('OTHER_API_KEY') })), {}, 'owned-key-unavailable'],
  ['nothing', {}, {}, 'config-missing'],
  ['no provider', rows(row()), { provider: ' ' }, 'provider-missing'],
  ['a port', rows(row()), { baseUrl: 'https://api.openai.com:8443/v1' }, 'endpoint-unofficial'],
  ['a row that leads elsewhere', rows(row({ base_url: `${OFFICIAL}/x` })), {}, 'endpoint-unofficial'],
  ['another model', rows(row()), { model: 'other' }, 'chat-model-not-on-provider'],
  ['two rows', rows(row(), row({ name: 'b' })), { provider: 'custom', baseUrl: OFFICIAL }, 'provider-ambiguous'],
  ['no such row', rows(row()), { provider: 'b' }, 'provider-not-found'],
  ['a box’s row', rows(row({ name: 'Box' })), { provider: 'box' }, 'managed-provider'],
  ['a row that is off', rows(row({ enabled: 'Off' })), {}, 'provider-disabled'],
])('the key for %s', (_, config, account, expected) => {
  // An unknown variable reads as empty text. The managed name is in lower case, while the row in
  // its case is called "Box", so the match must ignore case.
  const sources = { config, lookUp: (name: string) => ENV[name] ?? '', managed: ['box'] };
  // The result has one field, key or refusal, so taking its values lets one column serve for both.
  expect(Object.values(selectVoiceCredential(sources, { provider: 'openai', model: 'gpt', ...account }))).toEqual([
    expected,
  ]);
});

test('a live model that is named badly is not replaced by the usual one', () => {
  // Only the absent name gets the usual model. The empty one, the one that starts with a dash and
  // the number all give undefined.
  const named = [undefined, 'org/live:2', '', '-x', 3].map((gpt_live_model) =>
    configuredLiveModel({ voice: { gpt_live_model } }),
  );
  expect(named).toEqual(['gpt-live-1.1', 'org/live:2', undefined, undefined, undefined]);
});

test.each([
  [false, 'http://127.0.0.1:9/x', 'http://127.0.0.1:9/v1'],
  [true, 'http://127.0.0.1:9', OFFICIAL],
  [false, 'http://127.0.0.1.example.com', OFFICIAL],
  [false, 'http://127.0.0.1@example.com', OFFICIAL],
])('packaged: %s, keys meant for %s go to %s', (packaged, QUORVEL_OPENAI_URL, expected) => {
  expect(serviceAddress(packaged, { QUORVEL_OPENAI_URL })).toBe(expected);
});
