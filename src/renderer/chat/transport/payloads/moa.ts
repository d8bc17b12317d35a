/*
 * Turns events about several models into one progress line. The event is first parsed into a
 * phase, optional counts and a label, then worded through the translations. An event that doesn't
 * fit gives undefined at both stages.
 */
import { t } from '../../../i18n/index.ts';
import { finiteNumber, type Payload, trimmedText } from './text.ts';

/** How far several models are that answer together. */
interface MoaProgress {
  phase: 'reference' | 'aggregator';
  done?: number;
  total?: number;
  label: string;
}

/** The progress line for it; nothing for another event. */
export function moaProgressText(type: string, payload: Payload): string | undefined {
  const progress = parseMoaProgress(type, payload);
  if (!progress) return undefined;
  const { phase, done, total, label } = progress;
  if (phase === 'aggregator') {
    return label ? t('chat.moaAggregatingNamed', undefined, { label }) : t('chat.moaAggregating');
  }
  // Compared with undefined because zero is a valid count: 0 of 3 still shows numbers.
  const counted = done !== undefined && total !== undefined;
  const text = counted ? t('chat.moaReferenceCount', undefined, { done, total }) : t('chat.moaReference');
  return label ? `${text} · ${label}` : text;
}

function parseMoaProgress(type: string, it: Payload): MoaProgress | undefined {
  const done = finiteNumber(it.refs_done);
  const total = finiteNumber(it.refs_total);
  const counts = { ...(done !== undefined && { done }), ...(total !== undefined && { total }) };
  if (type === 'moa.aggregating') return { phase: 'aggregator', label: trimmedText(it, 'aggregator') };
  if (type === 'moa.phase') {
    const phase = trimmedText(it, 'phase');
    if (phase !== 'aggregator' && phase !== 'reference') return undefined;
    // The label comes from `aggregator` even in the reference phase.
    return { phase, ...counts, label: trimmedText(it, 'aggregator') };
  }
  // This event needs both counts. With `refs_done` 2 and no total it gives nothing, whereas a
  // reference `moa.phase` falls back to the wording without numbers.
  if (type !== 'moa.progress' || done === undefined || total === undefined) return undefined;
  return { phase: 'reference', ...counts, label: trimmedText(it, 'label') };
}
