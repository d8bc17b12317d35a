/*
 * Checks when the legacy road gives a failed message back to the field: when no error event came
 * for its turn, or when the reason shows that no connection was made.
 */
import { expect, test, vi } from 'vitest';
import { createTurn } from '../../rows/index.ts';
import { createTranscript } from '../transcript.ts';
import { createLegacyRoad } from './road.ts';

test.each([
  ['was refused before it set out', 'The host can’t be reached.', false, true],
  ['found nobody there', 'API request failed: connect ECONNREFUSED 10.0.0.1:80', true, true],
  ['may have arrived', 'API request failed: read ECONNRESET', true, false],
  ['was declined by the engine', 'API error 400: no', true, false],
])('a message that %s: %s', async (_, reason, hasSetOut, comesBack) => {
  const listeners: Record<string, (...told: unknown[]) => void> = {};
  const listen = (name: string) => (listener: () => void) => {
    listeners[name] = listener;
    return () => {};
  };
  async function sendMessage(): Promise<never> {
    // The event comes while the turn is carried, so the road notes that it set out. After that
    // "connect ECONNREFUSED" still gives the text back, but "read ECONNRESET" doesn't: the engine
    // may have it.
    if (hasSetOut) listeners.onChatError?.('run', reason);
    throw new Error(`Error invoking remote method 'send-message': ${reason}`);
  }
  // Whatever else the road asks of the API becomes a subscription that keeps its listener by name.
  const others = { get: (api: object, name: string) => Reflect.get(api, name) ?? listen(name) };
  vi.stubGlobal('ostrelAPI', new Proxy({ sendMessage }, others));
  const giveBack = vi.fn();
  const road = createLegacyRoad({
    runId: 'run',
    activity: { backgroundClosed: false },
    transcript: createTranscript([], (draw) => draw()),
    chat: () => ({ profile: 'a', sessionId: null, contextFolder: null, modelOverride: null, managedRelay: false }),
    setSessionId() {},
    setToolProgress() {},
    setUsage() {},
    giveBack,
  });
  road.listen();
  await road.send(createTurn('user'), 'Hi', []);
  expect(giveBack).toHaveBeenCalledTimes(comesBack ? 1 : 0);
});
