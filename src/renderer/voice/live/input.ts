import { openMicrophone, stopTracks } from '../audio/microphone.ts';
import { createLiveInputGuard, type GuardDeps, type LiveInputGuard } from './guard/input-guard.ts';

/** The microphone of one call, with its guard if it has one. What opens after the close is closed at once. */
export function createCallInput(onUnplugged: () => void) {
  let microphone: MediaStream | undefined;
  let guard: LiveInputGuard | undefined;
  let muted = false;
  let ready = false;
  let closed = false;

  function apply(): void {
    if (closed) {
      guard?.close();
      stopTracks(microphone);
      return;
    }
    for (const track of microphone?.getAudioTracks() ?? []) track.enabled = !muted;
    guard?.setActive(ready && !muted);
  }

  return {
    async open(guardNoise: boolean, judge?: GuardDeps): Promise<MediaStream> {
      // Automatic gain would lift the voices in the background to the user's level.
      const tuning = { autoGainControl: !guardNoise, ...(guardNoise && { voiceIsolation: { ideal: true } }) };
      microphone = await openMicrophone(tuning);
      microphone.getAudioTracks()[0]?.addEventListener('ended', onUnplugged);
      if (judge && !closed) guard = await createLiveInputGuard(microphone, judge);
      apply();
      return guard?.stream ?? microphone;
    },
    /** Nothing is judged, and paid for, before the call can hear it. */
    markReady(): void {
      ready = true;
      apply();
    },
    mute(on: boolean): void {
      muted = on;
      apply();
    },
    close(): void {
      closed = true;
      apply();
    },
  };
}
