/*
 * Shows a spinner beside a text, as a status that screen readers announce.
 */
import { Spinner } from '../ui/index.ts';

export function Waiting({ text }: { text: string }) {
  return (
    <p className="ends soft" role="status" aria-busy>
      <Spinner />
      {text}
    </p>
  );
}
