/*
 * Checks how a chat's route is made up, when its server counts as given up, and how the hooks for
 * the session's route and the model config keep both up to date. The first tests call plain
 * functions with tables of cases. The others render a hook against a stubbed API and drive it
 * through its own functions, a `ChatRunActivity`, or window events. Answers are held back, changed
 * or refused on purpose, since most of these rules are about what arrives in which order.
 */
import { act, renderHook } from '@testing-library/react';
import { describe, expect, test, vi } from 'vitest';
import { QUORVEL_NEWAPI_BASE_URL_DEFAULT } from '../../../shared/cloud-service.ts';
import { isRouteGivenUp } from '../../../shared/models/given-up-route.ts';
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { stubApi } from '../../api.fixture.ts';
import { raise } from '../../window-events.ts';
import { ChatRunActivity } from '../runs/index.ts';
import { chatRoute, mayBeOnRelay } from './chat-route.ts';
import { useModelConfig } from './use-model-config.ts';
import { useSessionRoute } from './use-session-route.ts';

/**
 * The base of most cases, which spread it and change one or two fields. The part before the slash
 * doesn't show in the display name.
 */
const own: SessionModelOverride = { provider: 'custom', model: 'org/mine', baseUrl: 'http://127.0.0.1/v1' };
/**
 * An empty async `act` lets promises that are already resolved run on, and React apply what they
 * set.
 */
const settle = () => act(async () => {});

test('a conversation’s own route wins whole, with the API mode that it has or lacks', () => {
  const config: ModelConfig = { provider: 'auto', model: '', baseUrl: '', apiMode: 'chat_completions' };
  // `own` has no API mode, and the config's mustn't be filled in: a mix of both routes would speak
  // to one server in the other's protocol.
  expect(chatRoute(own, config, (key) => key)).toEqual({ ...own, displayName: 'mine' });
  expect(chatRoute(null, config, (key) => key)).toMatchObject({
    apiMode: 'chat_completions',
    displayName: 'chat.auto',
  });
  // Spelled with a hyphen it isn't a known mode, so it is left out instead of being passed on.
  expect(chatRoute(null, { ...config, apiMode: 'chat-completions' }, (key) => key)).not.toHaveProperty('apiMode');
  // The slash at the end must not hide that this is the managed address, which a route leaves
  // blank.
  const managed = { provider: 'deepseek', model: 'm', baseUrl: `${QUORVEL_NEWAPI_BASE_URL_DEFAULT}/` };
  expect(chatRoute(null, managed, (key) => key).baseUrl).toBe('');
});

test.each<[string, Partial<SessionModelOverride>, Partial<SessionModelOverride>[], boolean]>([
  ['its model has another address now', {}, [{ baseUrl: 'http://127.0.0.1:9/v1' }], true],
  ['its model was deleted', {}, [], true],
  [
    'its model’s name was typed',
    {},
    [{ provider: 'custom:mine', model: 'other', baseUrl: 'http://127.0.0.1/v1/' }],
    false,
  ],
  ['its vendor stays where it is', { provider: 'openai', baseUrl: 'https://api.openai.com/v1' }, [], false],
  ['a vendor’s program has moved', { provider: 'lmstudio', baseUrl: 'http://localhost:1234/v1' }, [], true],
  ['it names no address', { provider: 'deepseek', baseUrl: '' }, [], false],
])('whether a chat’s server was given up: %s', (_, route, models, expected) => {
  // Rows and route both start from `own`, so the table names only what differs. In the third case
  // provider, model and the final slash differ, yet the server is still listed, so it isn't given
  // up.
  const rows = models.map((model) => ({ ...own, ...model }));
  expect(isRouteGivenUp({ ...own, ...route }, rows)).toBe(expected);
});

test.each([
  ['deepseek', '', true],
  ['deepseek', 'https://relay.example/v1', true],
  ['deepseek', 'https://api.deepseek.com/v1', false],
  ['custom', 'https://relay.example/v1', false],
])('whether the relay can bill %s at "%s"', (provider, baseUrl, expected) =>
  expect(mayBeOnRelay({ provider, model: 'm', baseUrl })).toBe(expected),
);

describe('the stored route of a conversation', () => {
  // Renders the hook for a stored conversation whose read stays pending until the test resolves
  // it. `stored` collects what is written, as id, model and profile.
  function open(claimed: boolean) {
    const read = Promise.withResolvers<SessionModelOverride | null>();
    const stored: unknown[] = [];
    stubApi({
      getSessionModelOverride: () => read.promise,
      setSessionModelOverride: (...[id, route, profile]: [string, SessionModelOverride, string]) =>
        void stored.push([id, route.model, profile]),
    });
    const activity = new ChatRunActivity();
    activity.claimed = claimed;
    const { result } = renderHook(() => useSessionRoute('work', 's', 's', activity));
    // A function, because `result.current` is replaced at each render.
    return { read, stored, route: () => result.current };
  }

  test('is taken up again, and not written by a tab that only looks', async () => {
    const { read, stored, route } = open(false);
    read.resolve(own);
    await settle();
    expect([route().override, route().loaded, stored]).toEqual([own, true, []]);
  });

  test('comes too late when the engine has proven another one meanwhile', async () => {
    const { read, stored, route } = open(true);
    // A provider of `Unknown` names no route, so the override stays null.
    act(() => route().followEngine({ provider: 'Unknown', model: 'x' }));
    expect(route().override).toBeNull();
    // Pinned while the read is still pending: `own`, which arrives afterwards, must neither
    // replace it nor be written.
    act(() => route().pin({ ...own, model: 'proven' }));
    read.resolve(own);
    await settle();
    expect(route().override?.model).toBe('proven');
    expect(stored).toEqual([['s', 'proven', 'work']]);
  });
});

test('a chat that isn’t stored keeps the chosen model with its tab, also without a page', () => {
  stubApi();
  const activity = new ChatRunActivity();
  // Every opening shares one `activity`, which is all that outlives an unmounted hook here.
  const open = () => renderHook(() => useSessionRoute('work', null, null, activity));
  const first = open();
  act(() => first.result.current.choose(own));
  first.unmount();
  const second = open();
  expect([second.result.current.override, second.result.current.isChosen()]).toEqual([own, true]);
  // Going back to no choice has to be kept as well, or the next opening would bring `own` back.
  act(() => second.result.current.choose(null));
  second.unmount();
  expect(open().result.current.override).toBeNull();
});

test('a model that was chosen for a new chat stays with its engine, and comes back with it; a conversation keeps its own', () => {
  stubApi();
  const activity = new ChatRunActivity();
  const { result, rerender } = renderHook(
    (sessionId: string | null) => useSessionRoute('work', null, sessionId, activity),
    {
      initialProps: null as string | null,
    },
  );
  // Moves the activity to another connection and renders again, still without a session, then
  // tells what the hook holds.
  const connect = (from: number, to: number) => {
    activity.changeConnection(from, to);
    rerender(null);
    return [result.current.override, result.current.isChosen()];
  };
  act(() => result.current.choose(own));
  // Connection 1 has had no choice yet, so that of connection 0 doesn't follow.
  expect(connect(0, 1)).toEqual([null, false]);
  const there = { ...own, model: 'there' };
  act(() => result.current.choose(there));
  // Each connection gives back its own choice, in both directions.
  expect([connect(1, 0), connect(0, 1)]).toEqual([
    [own, true],
    [there, true],
  ]);
  // From here there is a session. Back on connection 0, where `own` was chosen, the override stays
  // `there`.
  rerender('s');
  activity.changeConnection(1, 0);
  rerender('s');
  expect(result.current.override).toEqual(there);
});

test('after a refused switch the chat has the model of before, with its address', () => {
  stubApi();
  const { result } = renderHook(() => useSessionRoute('work', null, null, new ChatRunActivity()));
  // Taken once and used across later renders, so these functions must not depend on the render
  // they came from.
  const { note, choose, followEngine } = result.current;
  // Differs from `own` in its port alone. The engine reports provider and model without an
  // address, so only the noted routes can tell the two apart.
  const refused = { provider: 'custom', model: 'org/mine', baseUrl: 'http://127.0.0.1:9/v1' };
  for (const route of [own, refused]) note(route);
  act(() => choose(refused));
  // The engine says `custom:mine` where the noted route says `custom`; they must still be matched.
  act(() => followEngine({ provider: 'custom:mine', model: 'org/mine' }));
  expect(result.current.override).toEqual(own);
  // A model that was never noted has no address to recover, so it stays blank.
  act(() => followEngine({ provider: 'deepseek', model: 'other' }));
  expect(result.current.override).toEqual({ provider: 'deepseek', model: 'other', baseUrl: '' });
});

test('a new default reaches a chat that nobody has used, and only for its profile', async () => {
  // Read at each call of the stub, so a new value is what the next read of the config finds.
  let model = 'old';
  const { tell } = stubApi({ getModelConfig: () => ({ ...own, model }) });
  let untouched = true;
  const canAdopt = () => untouched;
  const { result } = renderHook(() => useModelConfig('work', canAdopt));
  await settle();
  model = 'new';
  const announce = async (defaultProfile: string) => {
    tell('onModelLibraryChanged', { defaultProfile });
    await settle();
    return result.current.config.model;
  };
  // The stub already answers `new`, but the announcement is for another profile. The next one is
  // for the right profile and is held off by `canAdopt` alone.
  expect(await announce('default')).toBe('old');
  untouched = false;
  expect(await announce('work')).toBe('old');
  untouched = true;
  expect(await announce('work')).toBe('new');

  // Edited by hand, which nobody announces.
  const comeBack = async () => {
    // The window's focus is the only sign of such an edit; the same test of `canAdopt` holds for
    // it.
    await act(async () => void window.dispatchEvent(new Event('focus')));
    return result.current.config.model;
  };
  model = 'edited';
  untouched = false;
  expect(await comeBack()).toBe('new');
  untouched = true;
  expect(await comeBack()).toBe('edited');
});

test('what an engine out of reach didn’t tell is read once its line is back, and only that', async () => {
  let isAway = true;
  // Decides at the time of the call, so the same stub refuses first and answers after `isAway`
  // changes.
  const answer = (value: unknown) => () => (isAway ? Promise.reject(new Error('unreachable')) : value);
  const getModelConfig = vi.fn(() => own);
  stubApi({ getModelConfig, listModels: answer([{ ...own, id: '1', name: 'mine', createdAt: 0 }]) });
  // Refuses every new default, which must not keep the list of models from being read.
  const canAdopt = () => false;
  const { result } = renderHook(() => useModelConfig('work', canAdopt));
  await settle();
  // The config was read though the list failed: one failure doesn't spoil the other answer.
  expect([result.current.config, result.current.listed]).toEqual([own, false]);
  isAway = false;
  await act(async () => void raise('engine-line-back'));
  expect([result.current.rows.length, result.current.listed]).toEqual([1, true]);
  // The config had been told the first time, so the line's return doesn't ask for it again.
  expect(getModelConfig).toHaveBeenCalledOnce();
});
