import { useEffect, useState } from 'react';

/**
 * What the main process answers to a question; nothing until then, and when it can't say. Another `ask` is another
 * question: the answer to the one before is never shown for it.
 */
export function useAnswer<Answer>(ask: () => Promise<Answer | null>): Answer | undefined {
  const [heard, setHeard] = useState<{ ask: typeof ask; answer: Answer | null }>();
  useEffect(() => {
    let live = true;
    ask().then(
      (answer) => live && answer != null && setHeard({ ask, answer }),
      () => {}, // These only add detail to what is shown.
    );
    return () => {
      live = false;
    };
  }, [ask]);
  return (heard?.ask === ask && heard.answer) || undefined;
}
