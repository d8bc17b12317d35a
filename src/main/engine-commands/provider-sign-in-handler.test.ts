/*
 * Checks what the page is told, and what is opened and copied, while a sign-in prints its output.
 * `signIn` feeds the handler from a fake login and collects the calls to its fakes.
 */
import { expect, test, vi } from 'vitest';
import type { Caller } from '../../platform/types.ts';
import { createProviderSignInHandlers } from './provider-sign-in-handler.ts';

const prompt = (code: string) =>
  `Open this URL in your browser:\n  https://a.example/${code}\nEnter this code:\n  ${code}\n`;

async function signIn({ holds = true, copy = vi.fn(async () => {}) }) {
  const openExternalUrl = vi.fn();
  // Must return true: the handler stops looking for a code in a piece that could not be sent.
  const send = vi.fn((_channel: string, _text: string) => true);
  const handlers = createProviderSignInHandlers({
    async runOstrelAuthLogin(_provider, emit) {
      // Letter by letter, so a code is found only if the handler gathers the pieces. The second
      // prompt comes after it has already helped once.
      for (const letter of prompt('AB-12') + prompt('CD-34')) emit(letter);
      return { success: true };
    },
    captureLease: () => () => holds,
    openExternalUrl,
    copy,
  });
  await handlers['oauth-login'].fromPage({ send } as unknown as Caller, 'qwen-oauth');
  return { opened: openExternalUrl.mock.calls.flat(), told: send.mock.calls.map(([, text]) => text).join('') };
}

test('the first code is found across its pieces, opened and copied; a later one is not', async () => {
  const { opened, told } = await signIn({});
  expect(opened).toEqual(['https://a.example/AB-12']);
  expect(told.match(/→ .*/g)).toEqual(['→ Code AB-12 copied to clipboard — opening browser...']);
});

test('without a clipboard the code is to be typed', async () => {
  const { told } = await signIn({ copy: vi.fn().mockRejectedValue(new Error('none')) });
  expect(told).toContain('enter code AB-12 manually');
});

test('under another data root nothing is shown or opened', async () => {
  expect(await signIn({ holds: false })).toEqual({ opened: [], told: '' });
});
