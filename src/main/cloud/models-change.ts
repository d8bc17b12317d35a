/** Names the profile when its default route was moved; without it only what is on offer has changed. */
type Listener = (change?: { defaultProfile: string }) => void;

let listener: Listener | undefined;

/** Hears of what the catalog or the relay has changed unasked. There is one listener, the application. */
export function onModelCatalogChanged(next: Listener): void {
  listener = next;
}

export const announceModelsChange: Listener = (change) => listener?.(change);
