import { useEffect, useState } from 'react';
import type { ConfigHealthReport } from '../../shared/engine/config-health.ts';
import { all, onWindowEvent } from '../window-events.ts';
import { bindRequestedReport } from './reports.ts';

/**
 * The profile's newest report. Files are edited by hand in other programs, so it is asked for again whenever the user
 * comes back to the window; `awake` is false for a tab that nobody sees. One instance serves one profile.
 */
export function useHealthReport(profile: string, awake: boolean): ConfigHealthReport | undefined {
  const [report, setReport] = useState<ConfigHealthReport>();

  useEffect(() => {
    const api = window.ostrelAPI;
    function offer(reply: ConfigHealthReport): void {
      setReport((held) => {
        try {
          return bindRequestedReport(reply, profile, held);
        } catch {
          return held; // another profile's, or older news
        }
      });
    }
    const offs = [
      onWindowEvent('ostrel-config-health-updated', ({ detail }) => detail.profile === profile && offer(detail)),
    ];
    const read = () => void api.getConfigHealth(profile).then(offer, () => {}); // a banner has nothing to say of that
    if (awake) {
      read();
      offs.push(
        onWindowEvent('focus', read),
        api.onChatReadinessInvalidated(read),
        api.onConnectionConfigChanged(read),
        api.onModelLibraryChanged(read),
      );
    }
    return all(...offs);
  }, [profile, awake]);

  return report;
}
