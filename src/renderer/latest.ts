/** For choices that wait, of which only the newest may still act. Inside of a component it is `useLatest`. */
export function createLatest() {
  let newest: object | undefined;
  return {
    /** Answers a test: whether this is still the newest choice. */
    begin(): () => boolean {
      const choice = {};
      newest = choice;
      return () => newest === choice;
    },
    /** None that waits counts any more. */
    forget(): void {
      newest = undefined;
    },
  };
}
