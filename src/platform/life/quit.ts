interface Quit {
  /** Asks the listeners; ends the application when none of them holds it back. */
  request(): void;
  /** From the first request on. */
  readonly requested: boolean;
  listen(listener: (request: { hold(): void }) => void): void;
}

export function createQuit(end: () => void): Quit {
  const listeners: ((request: { hold(): void }) => void)[] = [];
  let requested = false;
  let ending = false;
  return {
    request() {
      if (ending) return;
      requested = true;
      let held = false;
      const hold = () => {
        held = true;
      };
      for (const listener of listeners) listener({ hold });
      if (held || ending) return;
      ending = true;
      end();
    },
    get requested() {
      return requested;
    },
    listen: (listener) => void listeners.push(listener),
  };
}
