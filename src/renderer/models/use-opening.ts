import { useCallback, useState } from 'react';

/** A dialog about something. With `key` on it, each opening begins afresh; the subject stays while it fades out. */
export function useOpening<Subject>() {
  const [opening, setOpening] = useState<{ key: number; open: boolean; subject: Subject }>();
  const open = useCallback(
    (subject: Subject) => setOpening((last) => ({ key: (last?.key ?? 0) + 1, open: true, subject })),
    [],
  );
  const close = useCallback(() => setOpening((last) => last && { ...last, open: false }), []);
  return { opening, open, close };
}
