/*
 * Keeps a host's stopped gateways in memory and mirrors them in the desktop configuration. The set
 * is read once at creation; afterwards questions are answered from memory, and each real change
 * writes the whole list back.
 */
import { fieldsOf, listOf } from '../../../shared/record.ts';
import { changeDesktopConfig, readDesktopConfig } from '../../engine-files/index.ts';

/** Which gateways of a host their user has stopped, and nobody has started since: also after Quorvel was closed. */
export type StoppedGateways = Pick<Set<string>, 'has' | 'add' | 'delete'>;

export function createStoppedGateways(host: string): StoppedGateways {
  const stopped = new Set(listOf(fieldsOf(readDesktopConfig().stoppedSshGateways)[host]).map(String));

  function keep(): void {
    try {
      changeDesktopConfig(({ stoppedSshGateways, ...config }) => ({
        ...config,
        stoppedSshGateways: { ...fieldsOf(stoppedSshGateways), [host]: [...stopped] },
      }));
    } catch (error) {
      // The set in memory still holds for this run; only a later start would read the older list.
      console.warn('[ssh] which gateways are stopped is not on the disk:', (error as Error).message);
    }
  }

  return {
    has: (profile) => stopped.has(profile),
    add(profile) {
      if (!stopped.has(profile)) {
        stopped.add(profile);
        keep();
      }
      return stopped;
    },
    delete(profile) {
      const wasThere = stopped.delete(profile);
      if (wasThere) keep();
      return wasThere;
    },
  };
}
