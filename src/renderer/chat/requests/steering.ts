import type { RedirectOutcome } from '../transport/index.ts';

/** What the page does next with a text that it offered to the running turn. */
export function planAfterRedirect(outcome: RedirectOutcome): 'hold' | 'done' | 'queue' {
  switch (outcome) {
    case 'redirected':
    case 'queued':
      return 'done';
    case 'unknown':
      return 'hold'; // Sending it again could make it arrive twice.
    case 'unsupported':
      return 'queue';
  }
}
