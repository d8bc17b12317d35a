import type { PassingError } from '../../conversation/index.ts';
import { t } from '../../i18n/index.ts';

/**
 * Failures whose words hold for the moment alone, and what is said of them afterwards: later nobody looks any more for how
 * the turn ended, and who reads a conversation is connected to its engine.
 */
const PASSING = {
  connectionLost: ['errors.connectionLost', 'errors.endUnheard'],
  otherEngine: ['errors.otherEngine', 'errors.notResumed'],
  mayAsk: ['chat.mayAsk', 'errors.endUnheard'],
} as const;

/** The one that has these words; nothing for a failure that stays as it is. */
export const passingError = (words: string): PassingError | undefined =>
  (Object.keys(PASSING) as PassingError[]).find((passing) => t(PASSING[passing][0]) === words);

export const wordsNow = (passing: PassingError): string => t(PASSING[passing][0]);
export const wordsLater = (passing: PassingError): string => t(PASSING[passing][1]);
