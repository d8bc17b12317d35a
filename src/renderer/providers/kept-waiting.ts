/** By then the user wonders what the change waits for. */
const SLOW_MS = 4000;

/** Calls `tell` when a change of the default model is held up by the agent's work. Call the answer once it is through. */
export function whenKeptWaiting(profile: string, tell: () => void): () => void {
  let isThrough = false;
  const slow = setTimeout(async () => {
    const waits = await window.ostrelAPI.isEngineRenewalWaiting(profile).catch(() => false); // Only chooses the words.
    if (waits && !isThrough) tell();
  }, SLOW_MS);
  return () => {
    isThrough = true;
    clearTimeout(slow);
  };
}
