import { expect, test, vi } from 'vitest';
import type { TokenReplacement } from '../../shared/models/token-replacement.ts';
import { createTokenWatch } from './token-watch.ts';

interface Trial {
  held?: string | null;
  isRelayBack?: boolean;
  isSignedOut?: boolean;
  /** Whether the relay takes the token, question by question; the last answer holds. */
  taken?: (boolean | undefined)[];
  service?: TokenReplacement;
}

/** What three looks do, one after the other. */
async function watch({ held = 'token 0', isRelayBack, isSignedOut, taken = [true], service = 'replaced' }: Trial) {
  const done: string[] = [];
  // The number comes from the log before the current call is pushed: the first change gives "token
  // 1". The watch compares tokens by value, so a successor has to differ from its predecessor.
  const next = () => {
    held = `token ${done.length + 1}`;
  };
  const look = createTokenWatch({
    isRelayBack: vi.fn(async () => false).mockResolvedValueOnce(isRelayBack === true),
    isTokenWanted: () => !isSignedOut,
    heldToken: () => held,
    async provision() {
      if (service === 'replaced') next();
      done.push('provision');
    },
    gatewaysOnRelay: async () => ['default'],
    // With [false, true], the first look uses up both answers: a refusal, then acceptance of the
    // successor. From then on the single true remains.
    isTokenTaken: async () => (taken.length > 1 ? taken.shift() : taken[0]),
    async replaceToken() {
      if (service === 'replaced') next();
      done.push('replace');
      return service;
    },
    async handTokenOn() {
      done.push('hand on');
    },
  });
  // One after the other, because the successor is remembered between looks: with [false, false,
  // true], the first look replaces and the second hands on.
  for (let looks = 0; looks < 3; looks++) await look();
  return done;
}

test.each<[string, Trial, string[]]>([
  ['takes the token', {}, []],
  ['has no answer', { taken: [undefined] }, []],
  ['refuses the token, and takes its successor', { taken: [false, true] }, ['replace', 'hand on']],
  ['takes the successor only later', { taken: [false, false, true] }, ['replace', 'hand on']],
  ['refuses whatever it is asked about', { taken: [false] }, ['replace', 'replace', 'replace']],
  ['refuses while the service is silent', { taken: [false], service: 'silent' }, ['replace', 'replace', 'replace']],
  ['was switched off at the start', { isRelayBack: true }, ['provision']],
  ['has nobody’s token yet', { held: null }, ['provision']],
  ['waits for a silent service', { held: null, service: 'silent' }, ['provision', 'provision', 'provision']],
  ['serves nobody', { held: null, isSignedOut: true }, []],
])('a relay that %s', async (_, trial, expected) => expect(await watch(trial)).toEqual(expected));
