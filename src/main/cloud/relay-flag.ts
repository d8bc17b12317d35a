import { textWhenFree } from '../../platform/files/index.ts';
import { readAtMost } from '../network/index.ts';
import { replaceFile } from '../roots/index.ts';

type Flag = 'on' | 'off';

const TIMEOUT_MS = 3000;
const LARGEST_REPLY = 1 << 16;

/** Whether the maker has the relay switched on. `file` keeps the last answer of the identity service. */
export function createRelayFlag(file: () => string) {
  let flag: Flag | undefined;

  /** Only a clear "off" counts as off. */
  function loadCachedRelayFlag(): Flag {
    try {
      return JSON.parse(textWhenFree(file()))?.relay === 'off' ? 'off' : 'on';
    } catch {
      // Nothing was ever heard of the service.
      return 'on';
    }
  }

  function current(): Flag {
    flag ??= loadCachedRelayFlag();
    return flag;
  }

  /** Asks the service; without a proper answer the last one holds. */
  async function refreshRelayFlag(identityUrl: string): Promise<Flag> {
    const answer = await ask(`${identityUrl}/config/relay-flag`);
    if (!answer) return current();
    flag = answer;
    try {
      replaceFile(file(), JSON.stringify({ relay: answer, ts: Date.now() }));
    } catch {
      // The next start asks again.
    }
    return answer;
  }

  return { relayFlagIsOff: () => current() === 'off', refreshRelayFlag };
}

async function ask(address: string): Promise<Flag | undefined> {
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(TIMEOUT_MS) });
    const reply = await readAtMost(response, LARGEST_REPLY);
    const answer = JSON.parse(new TextDecoder().decode(reply)) as { relay?: unknown } | null;
    return response.ok && (answer?.relay === 'on' || answer?.relay === 'off') ? answer.relay : undefined;
  } catch {
    // Offline, too slow or too large, or not the service.
    return undefined;
  }
}
