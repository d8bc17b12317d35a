import type { BoxStatus } from '../shared/boxes/status.ts';
import { usePolling } from './use-polling.ts';

const WITHOUT_BOX_MS = 60_000;

/** Nothing when it can't be read. With `skillsOf`, also of what a profile has that isn't the active one. */
export const readBoxStatus = (skillsOf?: string): Promise<BoxStatus | undefined> =>
  window.ostrelAPI.getIntranetStatus(undefined, skillsOf).catch(() => undefined);

/**
 * Calls `take` with the state of the active profile's box, or nothing when it can't be read. Where there is no box it is
 * asked once a minute: a new one makes itself heard by its models.
 */
export function useBoxPolling(
  take: (status: BoxStatus | undefined) => unknown,
  pauseMs: number,
  active?: boolean,
  skillsOf?: string,
): void {
  usePolling(
    async () => {
      const status = await readBoxStatus(skillsOf);
      await take(status);
      const isNone = status?.phase === 'disabled' ? !status.isOpening : status?.needsAddress;
      return isNone ? WITHOUT_BOX_MS : pauseMs;
    },
    pauseMs,
    active,
    (news) => window.ostrelAPI.onModelLibraryChanged(news),
  );
}
