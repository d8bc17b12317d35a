import { useEffect, useState } from 'react';
import { type Bench, createBench } from './call.ts';

/** For a window that was started with the bench. Its call ends with the component. */
export function useBench(): Bench {
  const [bench] = useState(() => {
    if (!window.quorvelRealtimeVoiceDev) throw new Error('no-voice-bench');
    return createBench(window.quorvelRealtimeVoiceDev);
  });
  useEffect(() => bench.stop, [bench]);
  return bench;
}
