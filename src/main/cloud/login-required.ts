/** Whether the managed relay waits for a login; the page is told of every change. */
export function createLoginRequired() {
  let required = false;
  const listeners = new Set<(required: boolean) => void>();

  function setManagedLoginRequired(value: boolean): void {
    if (value === required) return;
    required = value;
    for (const listener of [...listeners]) listener(value);
  }

  function onManagedLoginRequiredChange(listener: (required: boolean) => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  return { managedLoginRequired: () => required, setManagedLoginRequired, onManagedLoginRequiredChange };
}

export const { managedLoginRequired, setManagedLoginRequired, onManagedLoginRequiredChange } = createLoginRequired();
