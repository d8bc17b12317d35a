/** Raises a flag for as long as `work` takes, and lowers it whatever becomes of that. */
export async function whileBusy<Result>(mark: (busy: boolean) => void, work: () => Promise<Result>): Promise<Result> {
  mark(true);
  try {
    return await work();
  } finally {
    mark(false);
  }
}
