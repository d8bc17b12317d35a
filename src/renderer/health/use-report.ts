import { useEffect, useState } from 'react';
import type { ConfigHealthReport } from '../../shared/engine/config-health.ts';
import { bindRequestedReport, onConfigHealthReport } from './reports.ts';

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
    const offs = [onConfigHealthReport((heard) => heard?.profile === profile && offer(heard))];
    const read = () => void api.getConfigHealth(profile).then(offer, () => {}); // a banner has nothing to say of that
    if (awake) {
      read();
      window.addEventListener('focus', read);
      offs.push(
        api.onChatReadinessInvalidated(read),
        api.onConnectionConfigChanged(read),
        api.onModelLibraryChanged(read),
      );
    }
    return () => {
      window.removeEventListener('focus', read);
      for (const off of offs) off();
    };
  }, [profile, awake]);

  return report;
}
