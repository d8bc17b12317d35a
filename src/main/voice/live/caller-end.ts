import type { Caller, Off } from '../../../platform/types.ts';
import { onRootEpochInvalidated } from '../../roots/index.ts';

/** Tells when the page that asked for something is gone, or the data root that it asked in. */
export function onPageOrRootGone(
  { window }: Caller,
  end: (reason: 'renderer-destroyed' | 'root-invalidated') => void,
): Off {
  const offs = [
    onRootEpochInvalidated(() => end('root-invalidated')),
    ...(['closed', 'crashed', 'left'] as const).map((event) => window.on(event, () => end('renderer-destroyed'))),
  ];
  return () => {
    for (const off of offs) off();
  };
}
