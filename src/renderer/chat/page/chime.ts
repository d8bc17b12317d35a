let finishChimeCtx: AudioContext | undefined;
let sounding = 0;

/** Two soft notes that say a turn is over. */
export function playFinishChime(): void {
  try {
    finishChimeCtx ??= new AudioContext();
  } catch {
    return; // No sound on this machine.
  }
  const context = finishChimeCtx;
  void context.resume();
  for (const [frequency, delay] of [
    [660, 0],
    [880, 0.12],
  ] as const) {
    const note = new OscillatorNode(context, { frequency });
    const volume = new GainNode(context, { gain: 0 });
    const start = context.currentTime + delay;
    volume.gain.setValueAtTime(0, start);
    volume.gain.linearRampToValueAtTime(0.05, start + 0.02);
    volume.gain.exponentialRampToValueAtTime(0.0001, start + 0.35);
    note.connect(volume).connect(context.destination);
    note.start(start);
    note.stop(start + 0.36);
    sounding += 1;
    note.onended = () => {
      // Else the sound output wakes the machine hundreds of times a second, for as long as Quorvel runs.
      if (--sounding === 0) void context.suspend();
    };
  }
}
