/*
 * Adds, edits, moves and deletes models, side tasks and defaults at random in two profiles, and
 * keeps a simple record of its own of the key that belongs to each address. After each step it
 * reads the files back, works out what each bound route would send and compares that with the
 * record. Files and record last through all steps of a run, so a failure lists the steps that led
 * to it.
 */
import { expect, test } from 'vitest';
import {
  addressInProfile,
  getAuxiliaryConfig,
  getModelConfig,
  readConfigDocument,
  readEnv,
  setAuxiliaryTask,
  setModelConfig,
} from '../engine-files/index.ts';
import { addModel, keepKeysFromStrangers, listModels, removeModel, updateModel } from '../model-library/index.ts';
import { useTestProfile } from '../models/profile.fixture.ts';
import { savePersonalProvider } from './own-servers.ts';

const home = useTestProfile();
const HOSTS = ['a.com.invalid', 'b.com.invalid:8443'];
/**
 * Two hosts with two paths each make four addresses, so a move may stay on its host or leave it.
 */
const ADDRESSES = HOSTS.flatMap((host) => ['v1', 'v2'].map((path) => `https://${host}/${path}`));

/** Numbers from 0 to 1, the same again for the same seed. */
function randomFrom(seed: number) {
  let state = seed;
  return () => {
    // The product stays far below 2^53, so it is exact. A state of 2 becomes 96542, but 0 would
    // stay 0 for good.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/** What the engine sends: the key of the provider's row, else a general one. */
function sent({ provider }: { provider: string }, profile: string): string {
  const rows = (readConfigDocument(profile).custom_providers ?? []) as Record<string, string>[];
  const { api_key, key_env = '' } = rows.find(({ name }) => `custom:${name}` === provider) ?? {};
  // An empty api_key beside the name is kept as it is, while an empty or missing variable falls
  // back to 'general'.
  return api_key ?? (readEnv(profile)[key_env] || 'general');
}

test.each([1, 2, Date.now() % 1e6])(
  'whatever is saved, moved and deleted, each server gets the key that it was given, and no other: seed %i',
  (seed) => {
    // The seed taken from the clock can be 0, which would yield nothing but zeros.
    const random = randomFrom(seed + 1);
    const one = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)] as Item;
    const profiles = ['default', 'work'];
    for (const profile of ['', 'profiles/work/']) {
      home.write(`${profile}config.yaml`, '# mine\n');
      home.write(`${profile}.env`, 'COM_API_KEY=other\nCUSTOM_API_KEY=general\nOPENAI_API_KEY=openai\n');
    }
    home.write('models.json', '[]');
    /** By profile and address, the key that was typed last, or came along from another path of the host. */
    const given = new Map<string, string>();
    const steps: string[] = [];

    for (let step = 0; step < 25; step += 1) {
      const [profile, baseUrl, model] = [one(profiles), one(ADDRESSES), `m${step}`];
      // Half of the draws type no key, a quarter type a new one and a quarter clear it with ''.
      const key = one([undefined, undefined, `typed-${step}`, '']);
      const rows = listModels(profile);
      const row = rows.length > 0 ? one(rows) : undefined;
      const task = one(getAuxiliaryConfig(profile));
      const active = getModelConfig(profile);
      const kind = one(['add', 'edit', 'edit', 'delete', 'side task', 'default', 'start']);
      const former = { add: undefined, edit: row, 'side task': task, default: active }[kind as string];
      steps.push([kind, profile, former?.baseUrl, '→', baseUrl, key ?? '-'].join(' '));

      if (kind === 'delete') row && removeModel(row.id, profile);
      else if (kind === 'start') keepKeysFromStrangers(profile);
      else if (kind !== 'edit' || row) {
        const asked = { provider: former?.provider.startsWith('custom:') ? former.provider : 'custom', baseUrl, model };
        const { provider } = savePersonalProvider({ ...asked, key, formerUrl: former?.baseUrl }, profile, profiles);
        const host = (url = '') => URL.parse(url)?.host;
        for (const it of profiles) {
          const [here, there] = [`${it} ${baseUrl}`, `${it} ${former?.baseUrl}`];
          // A typed key, even '', settles the address in this profile. Otherwise an address
          // without a key takes over that of the former address on the same host: 'typed-3' at
          // a.com.invalid/v1 comes along to /v2, but not to b.com.invalid:8443.
          if (it === profile && key !== undefined) given.set(here, key);
          else if (!given.get(here) && host(former?.baseUrl) === host(baseUrl)) given.set(here, given.get(there) ?? '');
        }
        const route = { ...asked, provider };
        if (kind === 'add') addModel({ name: model, ...route }, profile);
        else if (kind === 'edit') updateModel(row?.id ?? '', route, profile);
        else if (kind === 'side task') setAuxiliaryTask(task.task, route, profile);
        else setModelConfig(route, profile);
      }

      for (const it of profiles) {
        const routes = [...listModels(it), getModelConfig(it), ...getAuxiliaryConfig(it)];
        for (const route of routes.filter(({ provider }) => provider.startsWith('custom:'))) {
          const address = addressInProfile(route, it);
          // An address that never got a key and one whose key was cleared with '' are expected to
          // send the same.
          const expected = given.get(`${it} ${address}`) || 'no-key-required';
          expect(sent(route, it), `${it} at ${address} after\n${steps.join('\n')}`).toBe(expected);
        }
      }
    }
  },
);
