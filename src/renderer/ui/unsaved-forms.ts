import { useEffect, useId } from 'react';

const unsaved = new Set<string>();

/** Whether a dialog is open in which something was written that isn't saved. */
export const hasUnsavedForm = (): boolean => unsaved.size > 0;

export function useUnsavedForm(isUnsaved: boolean): void {
  const id = useId();
  useEffect(() => {
    if (!isUnsaved) return;
    unsaved.add(id);
    return () => void unsaved.delete(id);
  }, [id, isUnsaved]);
}
