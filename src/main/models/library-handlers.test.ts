/*
 * Runs the `list-models` handler against real configuration files to see which server each
 * profile's model is listed at, first from the configuration alone and then with a saved model
 * beside it.
 */
import { expect, test } from 'vitest';
import type { ListedModel } from '../../shared/models/saved-model.ts';
import { addModel } from '../model-library/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createLibraryHandlers } from './library-handlers.ts';

const home = useTestHome();

test('a model is listed at the server that the agent itself has under its provider’s name, whose key it gets', () => {
  const config = (address: string) => `custom_providers: [{name: vllm, model: m, base_url: "${address}", api_key: k}]`;
  home.write('config.yaml', config('http://one.invalid/v1'));
  home.write('profiles/work/config.yaml', config('http://two.invalid/v1'));
  home.write('profiles/empty/config.yaml', '');
  const { local } = createLibraryHandlers({ send: () => true, captureContext: () => () => true });
  const list = local?.['list-models'] as (profile: string) => ListedModel[];
  // The profile with an empty configuration is expected to show the default one's server, `one`,
  // while `work` shows its own, `two`.
  for (const [profile, host] of Object.entries({ default: 'one', work: 'two', empty: 'one' }))
    expect(list(profile)).toMatchObject([{ provider: 'custom:vllm', baseUrl: `http://${host}.invalid/v1` }]);

  // What the agent itself has saved there goes before another one's.
  const own = {
    name: 'Own',
    provider: 'custom:vllm',
    model: 'm',
    baseUrl: 'http://two.invalid/v1',
    supportsVision: false,
  };
  // The saved row has the provider, model and address of the server configured for `work`, so one
  // row has to remain there. The default profile's server has another address and keeps its
  // configured row.
  addModel(own, 'work');
  expect(list('work')).toMatchObject([own]);
  expect(list('default')).toMatchObject([{ name: 'vllm' }]);
});
