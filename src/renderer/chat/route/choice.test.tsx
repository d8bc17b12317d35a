/*
 * Checks how a chat's model is chosen, kept and shown, with the API stubbed and no engine behind
 * it. The first group drives the chat's model hook through switches and changed defaults, the
 * second clicks and types in the rendered picker, and the last test follows the reasoning effort
 * through reads and writes. Many tests hold a stubbed promise open or change what a stub answers
 * next, so the order of their steps is part of what they prove.
 */
import { act, fireEvent, render, renderHook, screen } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { stubApi } from '../../api.fixture.ts';
import { setLocale, t } from '../../i18n/index.ts';
import { Toasts } from '../../ui/index.ts';
import { raise } from '../../window-events.ts';
import { ChatRunActivity } from '../runs/index.ts';
import { createSwitchBarrier, ModelPicker, useChatModel } from './index.ts';
import { groupModelsByProvider } from './model-groups.ts';
import { sourceLabel } from './picker/source.ts';
import { useReasoningEffort } from './thinking/settings.ts';

const route = { provider: 'custom', model: 'old', baseUrl: 'http://127.0.0.1:1/v1' };
/**
 * `more` is spread last, so a test can replace the provider or address that comes from `route`.
 * The id equals the model name, which lets one row refer to another by that name.
 */
const row = (model: string, more: object = {}): ListedModel => ({
  ...route,
  id: model,
  name: model,
  model,
  createdAt: 0,
  ...more,
});
/**
 * An empty async `act` lets promises that are already resolved run on, and React apply their
 * updates, before the next assertion.
 */
const settle = () => act(async () => {});
// The expected labels are English text, so the locale must be set first. `void` drops the result,
// because Vitest would call a returned function as a cleanup.
beforeEach(() => void setLocale('en'));

describe('a chat', () => {
  // `answers` can replace the default `getModelConfig`. `chat` is a function because each render
  // puts a new value into `result.current`; a value that was kept would go stale.
  async function open(
    answers: Parameters<typeof stubApi>[0],
    sessionId: string | null = null,
    modelRows: () => number | undefined = () => 1,
  ) {
    const api = stubApi({ getModelConfig: () => route, ...answers });
    const barrier = createSwitchBarrier();
    const input = { profile: 'work', initialSessionId: null, sessionId, barrier, activity: new ChatRunActivity() };
    const typed = { isUntouched: () => false, answers: modelRows };
    const { result, rerender } = renderHook(({ answering }) => useChatModel({ ...input, ...typed, answering }), {
      initialProps: { answering: false },
    });
    render(<Toasts closeLabel="close" />);
    await settle();
    return { ...api, barrier, chat: () => result.current, rerender };
  }

  test.each([
    ['goes on the new route', true, 'new'],
    ['is held back when the choice fails', false, 'old'],
  ])('a message that waits at the barrier %s', async (_, succeeds, model) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const prepared = Promise.withResolvers<void>();
    // The choice stays unfinished until the test settles this promise, which gives time to look at
    // the chat in mid-switch.
    const { chat, barrier } = await open({ prepareModelContextWindow: () => prepared.promise });
    act(() => void chat().handleSelectModel({ ...route, model: 'new' }));
    // A second choice during a switch is turned down with `false` and doesn't replace the first.
    expect([chat().switching, await chat().handleSelectModel(route)]).toEqual([true, false]);
    // The model is read in the moment the barrier lets the message pass. In the first case this
    // proves that the new route is in force by then, not just some time later.
    const sent = Promise.resolve(barrier.passed()).then((passed) => [passed, chat().route.model]);
    await act(async () => (succeeds ? prepared.resolve() : prepared.reject(new Error('file-busy'))));
    expect([await sent, chat().switching]).toEqual([[succeeds, model], false]);
  });

  const nothing = { provider: 'auto', model: '', baseUrl: '' };
  test.each([
    ['has had an answer', 's', 1, route, 'old'],
    ['has words that were typed for its model', null, undefined, route, 'old'],
    ['had no model when its words were typed', null, undefined, nothing, 'new'],
    ['has sent, and got no answer', 's', 0, route, 'new'],
    ['was only told that there is no model', 's', 1, nothing, 'new'],
  ] as const)('after the user has set another default, a chat that %s is on: %s', async (...given) => {
    const [, sessionId, answers, before, expected] = given;
    // The stub reads this variable at each call, so a new value here is what the next read of the
    // config finds.
    let config: typeof route = before;
    const { chat, tell, rerender } = await open({ getModelConfig: () => config }, sessionId, () => answers);
    // The config changes before the event goes out, since a read that the event sets off must
    // already find the new default.
    const setDefault = async (model: string) => {
      config = { ...route, model };
      tell('onModelLibraryChanged', { defaultProfile: 'work' });
      await settle();
    };
    if (sessionId && before.model) act(() => chat().session.pin(before)); // The engine has proved it.
    // The default changes in mid-answer. The route must stay as it was until `answering` is false
    // again, even in the cases that end on `new`.
    rerender({ answering: true });
    await setDefault('new');
    expect(chat().route.model).toBe(before.model);
    rerender({ answering: false });
    expect(chat().route.model).toBe(expected);

    // A model that the user picked outlasts a later default, whichever way the case went before.
    await act(() => chat().handleSelectModel({ ...route, model: 'mine' }));
    await setDefault('newest');
    expect(chat().route.model).toBe('mine');
  });

  test('keeps its model when the default changes, and hears in words what went wrong', async () => {
    const next = { ...route, model: 'new' };
    // A half failure: `ok` is false although `configState` says that the new default was stored.
    const outcome = {
      ok: false,
      code: 'gateway-restart-failed',
      stage: 'gateway-restart',
      recovery: 'restart-gateway',
    };
    const setModelConfigDetailed = () => ({
      ...outcome,
      configState: 'new',
      runtimeState: 'stopped',
      authoritativeConfig: next,
    });
    const { chat, asked } = await open({ setModelConfigDetailed }, 's');
    await act(() => chat().handleSetProfileDefault(next));
    expect(chat().route).toEqual(route);
    // The chat stays on `old` because its former route is written down as the session's own
    // override.
    expect(asked).toHaveBeenCalledWith('setSessionModelOverride', ['s', route, 'work']);
    // `getByText` throws unless exactly one element matches, so this is an assertion too. The
    // pattern also fixes the order of the message's parts.
    screen.getByText(/was saved.*the restart of the API gateway.*make it the default again.*gateway is stopped/);
  });
});

describe('the picker', () => {
  function open(rows: ListedModel[], more: Partial<ComponentProps<typeof ModelPicker>> = {}) {
    const chosen = vi.fn();
    const given = { active: true, switching: false, route, displayModel: 'old', catalogStatus: 'idle' } as const;
    render(
      <ModelPicker
        {...given}
        modelGroups={groupModelsByProvider(rows)}
        onOpen={() => {}}
        onSelectModel={chosen}
        {...more}
      />,
    );
    act(() => void raise('model-picker:open'));
    return chosen;
  }

  // An `undefined` expectation means that the picker must not report a choice.
  test.each<[string, ListedModel[], object | undefined]>([
    ['an unknown name changes the model alone', [], { ...route, model: 'M' }],
    [
      'a saved one brings its route',
      [row('m', { provider: 'openai', baseUrl: '' })],
      { provider: 'openai', model: 'm' },
    ],
    [
      'between accounts nothing is guessed',
      [row('m', { provider: 'custom:a' }), row('m', { provider: 'custom:b' })],
      undefined,
    ],
    ['a model in outage is not chosen', [row('m', { health: 'outage' })], undefined],
  ])('%s', (_, rows, expected) => {
    const chosen = open(rows);
    const field = screen.getByRole('textbox', { name: t('chat.typeModelName') });
    // The spaces and the capital matter: an unknown name is trimmed but keeps its `M`, while the
    // same input finds the saved `m`.
    fireEvent.change(field, { target: { value: ' M ' } });
    fireEvent.keyDown(field, { key: 'Enter' });
    // `toMatchObject` compares array lengths, so this also demands exactly one call, or none for
    // `[]`. Fields of the route beyond the expected ones are ignored.
    expect(chosen.mock.calls).toMatchObject(expected ? [[expected]] : []);
  });

  test('a name that was sought in vain can be used as it is, but a sentence is none', () => {
    const chosen = open([row('m')]);
    const search = screen.getByRole('textbox', { name: t('chat.searchModels') });
    fireEvent.change(search, { target: { value: 'fix the bug' } });
    fireEvent.keyDown(search, { key: 'Enter' });
    expect(chosen).not.toHaveBeenCalled();
    fireEvent.change(search, { target: { value: 'new-one ' } });
    fireEvent.click(screen.getByRole('button', { name: 'Use “new-one”' }));
    expect(chosen.mock.calls).toEqual([[{ ...route, model: 'new-one' }]]);
  });

  test('the default’s star tells it from the others, whatever the chat runs on', () => {
    // The chat runs on `old` while the default is `m`, so a star that followed the chat's route
    // would mark the wrong row.
    open([row('old'), row('m')], { profileDefault: { ...route, model: 'm' }, onSetProfileDefault: () => {} });
    const stars = screen.getAllByRole('button', { name: /default/ }).map((star) => star.getAttribute('aria-label'));
    expect(stars).toEqual([t('chat.setProfileDefault'), t('modelChoice.isDefault')]);
  });

  test('an unverified row is chosen only through its question', () => {
    const chosen = open([
      row('legacy', { managedSourceUnverified: true, suggestedManagedRecordIds: ['current'] }),
      row('current', { managedCatalogCurrent: true }),
    ]);
    fireEvent.click(screen.getByText('legacy'));
    expect(chosen).not.toHaveBeenCalled();
    // The question offers the row that `suggestedManagedRecordIds` names, and the choice is that
    // row, not the `legacy` one that was clicked.
    fireEvent.click(screen.getByRole('button', { name: /\(current\)/ }));
    expect(chosen.mock.calls).toMatchObject([[{ model: 'current' }]]);
  });

  test('says where each model is served, and numbers those that look alike', () => {
    const at = (baseUrl: string) => row('m', { baseUrl });
    const rows = [at('http://172.20.0.1/a'), at('http://172.20.0.1/b'), at('http://172.32.0.1:8'), at('nowhere')];
    const options = groupModelsByProvider(rows).flatMap(({ models }) => models);
    expect(options.map((option) => sourceLabel(option, options, t))).toEqual([
      'Local / LAN · 172.20.0.1 · 1',
      'Local / LAN · 172.20.0.1 · 2',
      'Custom · 172.32.0.1:8',
      'Source unconfirmed',
    ]);
  });
});

test('a late read never undoes a chosen effort; a failed write shows what is stored, and so does the window’s return', async () => {
  const first = Promise.withResolvers<string>();
  // The first read hangs until `first` resolves; later ones give `MAX `, which the hook shows as
  // `xhigh`.
  const getConfig = vi.fn().mockReturnValueOnce(first.promise).mockReturnValue('MAX ');
  const setConfig = vi.fn().mockReturnValueOnce(true).mockRejectedValue(new Error('file-busy'));
  stubApi({ getConfig, setConfig });
  const { result } = renderHook(() => useReasoningEffort('work'));
  await act(() => result.current.setReasoningEffort('low'));
  // The read from before the choice ends now with `high`, and must not replace `low`.
  await act(async () => first.resolve('high'));
  expect(result.current.reasoningEffort).toBe('low');
  // The caller gets the error, and the hook falls back to the stored value instead of keeping
  // `none`.
  await act(() => expect(result.current.setReasoningEffort('none')).rejects.toThrow('file-busy'));
  expect(result.current.reasoningEffort).toBe('xhigh');
  getConfig.mockReturnValue('medium');
  await act(async () => void fireEvent.focus(window));
  expect(result.current.reasoningEffort).toBe('medium');
});
