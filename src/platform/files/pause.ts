/** Holds the thread: reading, changing and publishing a file is one step, which no other request may get into. */
export function pause(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
