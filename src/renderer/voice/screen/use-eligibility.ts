import { useEffect, useState } from 'react';
import type { VoiceAccount } from '../../../shared/voice/live.ts';

/** Whether the user has a key of their own that can carry a call on this route; nothing until that is known. */
export function useEligibility({ profile, provider, baseUrl, model }: VoiceAccount): boolean | undefined {
  const [eligible, setEligible] = useState<boolean>();
  useEffect(() => {
    let sequence = 0;
    async function ask(): Promise<void> {
      const own = ++sequence;
      const status = await window.quorvelRealtimeVoice
        .status({ profile, provider, baseUrl, model })
        .catch(() => 'missing-key');
      if (own === sequence) setEligible(status === 'ready');
    }
    function forget(): void {
      sequence += 1;
      setEligible(false);
    }
    void ask();
    const offs = [window.ostrelAPI.onModelLibraryChanged(ask), window.ostrelAPI.onRootContextInvalidated(forget)];
    return () => {
      sequence += 1;
      for (const off of offs) off();
    };
  }, [profile, provider, baseUrl, model]);
  return eligible;
}
