/** `ask` for several who want to know the same: whoever asks while an answer is on its way gets that one. */
export function askTogether<Value>(ask: () => Promise<Value>): () => Promise<Value> {
  let awaited: Promise<Value> | undefined;
  return () => {
    awaited ??= ask().finally(() => {
      awaited = undefined;
    });
    return awaited;
  };
}
