/** For choices that wait, of which only the newest may still act. Inside of a component it is `useLatest`. */
export function createLatest() {
  let newest = {};

  function join(): () => boolean {
    const own = newest;
    return () => newest === own;
  }
  /** None that waits counts any more. */
  function forget(): void {
    newest = {};
  }
  return {
    /** Answers a test: whether this is still the newest choice. */
    begin(): () => boolean {
      forget();
      return join();
    },
    /** The same test for work that belongs to the present choice, and ends with it. */
    join,
    forget,
  };
}
