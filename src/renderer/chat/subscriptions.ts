/**
 * Turns a listener into a function that ends it; `all` runs several of those in the given order.
 */
export type Off = () => void;

export function onWindowEvent(name: string, listener: (event: Event) => void): Off {
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}

/** Ends several subscriptions as one. */
export function all(...offs: Off[]): Off {
  return () => {
    for (const off of offs) off();
  };
}
