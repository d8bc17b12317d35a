import { expect, test } from 'vitest';
import type { TokenReplacement } from '../../shared/models/token-replacement.ts';
import { createTokenWatch } from './token-watch.ts';

test.each<[string, (boolean | undefined)[], TokenReplacement, number]>([
  ['takes the token', [true, true], 'replaced', 0],
  ['refuses it, and takes its successor for a while', [false, true, false, true], 'replaced', 2],
  ['refuses whatever token it is asked about', [false, false, false], 'replaced', 1],
  ['refuses it while the service is silent', [false, false], 'silent', 2],
  ['refuses the one that the service gives again', [false, false], 'refused', 1],
  ['has no answer', [undefined, undefined], 'replaced', 0],
])('a relay that %s', async (_, answers, outcome, replacements) => {
  let replaced = 0;
  const look = createTokenWatch({
    gatewaysOnRelay: async () => ['default'],
    heldToken: () => (outcome === 'replaced' ? `token ${replaced}` : 'token'),
    isTokenTaken: async () => answers.shift(),
    async replaceToken() {
      replaced++;
      return outcome;
    },
  });
  while (answers.length > 0) await look();
  expect(replaced).toBe(replacements);
});
