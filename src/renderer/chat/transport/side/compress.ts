/*
 * Reads the engine's reply to a compress request and words it for the user: readCompressResult()
 * sorts the untyped reply into one of four kinds of outcome, and describeCompressResult() makes a
 * translated line of it.
 */
import { fieldsOf } from '../../../../shared/record.ts';
import { t } from '../../../i18n/index.ts';
import { finiteNumber, trimmedText } from '../payloads/text.ts';

type CompressOutcome =
  | { kind: 'compressed'; removed: number; beforeTokens: number; afterTokens: number }
  | { kind: 'aborted'; reason: string }
  | { kind: 'busy' | 'unknown' };

export function readCompressResult(reply: unknown): CompressOutcome {
  const result = fieldsOf(reply);
  const summary = fieldsOf(result.summary);
  // Comes before the status, so a reply with lock_held true is busy even if its status says
  // 'compressed'.
  if (result.lock_held === true || result.compressed === false) return { kind: 'busy' };
  if (result.status === 'aborted' || summary.aborted === true) {
    return { kind: 'aborted', reason: trimmedText(summary, 'reason') || trimmedText(result, 'info') };
  }
  if (result.status !== 'compressed') return { kind: 'unknown' };
  const count = (key: string) => finiteNumber(result[key]) ?? 0;
  return {
    kind: 'compressed',
    removed: count('removed'),
    beforeTokens: count('before_tokens'),
    afterTokens: count('after_tokens'),
  };
}

export function describeCompressResult(outcome: CompressOutcome): string {
  switch (outcome.kind) {
    case 'compressed': {
      // From 90 to 20 tokens saves 70; at 0 or below, as when both counts were missing and became
      // 0, only the removed messages are told.
      const saved = outcome.beforeTokens - outcome.afterTokens;
      const removed = t('turns.compress.done', undefined, { removed: outcome.removed });
      return saved > 0 ? `${removed} · ${t('turns.compress.saved', undefined, { saved })}` : removed;
    }
    case 'aborted':
      return t(outcome.reason ? 'turns.compress.abortedBecause' : 'turns.compress.aborted', undefined, outcome);
    default:
      return t(`turns.compress.${outcome.kind}`);
  }
}
