let finishChimeCtx: AudioContext | undefined;

/** Two soft notes that say a turn is over. */
export function playFinishChime(): void {
  try {
    finishChimeCtx ??= new AudioContext();
  } catch {
    return; // No sound on this machine.
  }
  const { currentTime, destination } = finishChimeCtx;
  for (const [frequency, delay] of [
    [660, 0],
    [880, 0.12],
  ] as const) {
    const note = new OscillatorNode(finishChimeCtx, { frequency });
    const volume = new GainNode(finishChimeCtx, { gain: 0 });
    const start = currentTime + delay;
    volume.gain.setValueAtTime(0, start);
    volume.gain.linearRampToValueAtTime(0.05, start + 0.02);
    volume.gain.exponentialRampToValueAtTime(0.0001, start + 0.35);
    note.connect(volume).connect(destination);
    note.start(start);
    note.stop(start + 0.36);
  }
}
