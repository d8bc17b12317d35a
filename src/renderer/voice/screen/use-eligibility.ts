import { useEffect, useState } from 'react';
import type { VoiceAccount } from '../../../shared/voice/live.ts';
import { createLatest } from '../../latest.ts';

/** Whether the user has a key of their own that can carry a call on this route; nothing until that is known. */
export function useEligibility({ profile, provider, baseUrl, model }: VoiceAccount): boolean | undefined {
  const [eligible, setEligible] = useState<boolean>();
  useEffect(() => {
    const latest = createLatest();
    async function ask(): Promise<void> {
      const isNewest = latest.begin();
      const status = await window.quorvelRealtimeVoice
        .status({ profile, provider, baseUrl, model })
        .catch(() => 'missing-key');
      if (isNewest()) setEligible(status === 'ready');
    }
    function forget(): void {
      latest.forget();
      setEligible(false);
    }
    void ask();
    const offs = [window.ostrelAPI.onModelLibraryChanged(ask), window.ostrelAPI.onRootContextInvalidated(forget)];
    return () => {
      latest.forget();
      for (const off of offs) off();
    };
  }, [profile, provider, baseUrl, model]);
  return eligible;
}
