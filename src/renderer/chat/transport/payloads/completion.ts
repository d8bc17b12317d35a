/*
 * Judges whether a completion payload stands for a failure and finds the message for it. The
 * message function doesn't repeat that judgement and gives a text for any payload, so ask
 * `completionFailed` first. A well-formed image count refusal takes precedence over the ordinary
 * texts.
 */
import { fieldsOf } from '../../../../shared/record.ts';
import type { ImageCountRecovery } from '../../rows/index.ts';
import { type Payload, textFromPayload } from './text.ts';

/** Failures that an engine reports as an ordinary answer. */
const FAILURE_TEXT =
  /^(?:error:\s*)?(?:error code:\s*\d+|api call failed after \d+ retries|quorvel dashboard did not switch\b)/i;

export function completionFailed(payload: Payload): boolean {
  // One sign is enough: a `completed` status doesn't outweigh a text that starts with "Error code:
  // 429". The pattern is anchored, so "An error code: 5 appeared." passes as an answer.
  return (
    ['error', 'failed'].includes(String(payload.status).toLowerCase()) ||
    (typeof payload.error === 'string' && payload.error.trim() !== '') ||
    payload.ok === false ||
    payload.success === false ||
    FAILURE_TEXT.test(textFromPayload(payload, 'text', 'rendered').trim())
  );
}

export function completionErrorMessage(payload: Payload): string {
  const imageCount = readImageCountRecovery(payload);
  if (imageCount) return imageCount.provider_error;
  // The first key with text wins. "Error: HTTP 500" becomes "HTTP 500", and a bare "Error:" is
  // left empty and gets the fallback.
  const text = ['error', 'text', 'rendered'].map((key) => textFromPayload(payload, key).trim()).find(Boolean) ?? '';
  return text.replace(/^error:\s*/i, '') || 'Quorvel reported an error';
}

/** The provider refused the request over its number of images. Any deviation from the form gives nothing. */
export function readImageCountRecovery(payload: Payload): ImageCountRecovery | undefined {
  if (payload.failure_reason !== 'image_count_limit' || payload.status !== 'error') return undefined;
  const it = fieldsOf(payload.image_count_limit);
  const count = it.request_image_count;
  // The count may be null, but a missing one fails. The cast below relies on these checks.
  const valid =
    isWholeFrom(1, it.limit) &&
    (count === null || isWholeFrom(0, count)) &&
    typeof it.provider === 'string' &&
    typeof it.model === 'string' &&
    typeof it.provider_error === 'string' &&
    it.provider_error.trim() !== '' &&
    it.automatic_retry === false &&
    it.recovery === 'reduce_images_or_compact_and_retry';
  return valid ? (it as unknown as ImageCountRecovery) : undefined;
}

const isWholeFrom = (least: number, value: unknown): boolean => Number.isSafeInteger(value) && Number(value) >= least;
