/*
 * Turns the token counts of a conversation into a small ring and a hint. One percentage, worked
 * out from `used` and `window`, feeds the arc, the number inside it and the label. Each line of
 * the hint depends on its own figures, and is left out when they are missing.
 */
import { useId } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { formatsOf } from '../formats.ts';

export interface ContextUsage {
  /** Tokens that the conversation fills, and that the model has room for. */
  used?: number;
  window?: number;
  /** The window is an estimate. */
  contextWindowFallback?: boolean;
  accountHint?: 'select' | 'link' | 'unavailable';
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
}

/**
 * Stays within 100 even if more is used than there is room for: 250 of 200 gives 100. An empty
 * whole gives 0 instead of a division by zero.
 */
const percent = (part: number, whole: number) => (whole > 0 ? Math.min(100, Math.round((part / whole) * 100)) : 0);

/** How full the model's context is: a ring, with the exact figures in its hint. */
export function ContextGauge(usage: ContextUsage) {
  const { used, window, accountHint, cacheReadTokens: read, cacheWriteTokens: write } = usage;
  const { t, locale } = useI18n();
  const hintId = useId();
  const short = formatsOf(locale).short.format;
  // A window of 0 counts as unknown, but 0 used tokens are a real figure. 50 of 200 gives 25, with
  // 75 left.
  const pct = used !== undefined && window ? percent(used, window) : undefined;
  const usedLine = pct === undefined ? '' : t('chat.contextUsed', { pct, left: 100 - pct });
  // A hint about the account takes the place of the note on an estimated window. The cache line
  // appears once either count is known, the other counting as 0, and its share is that of the used
  // tokens.
  const lines = [
    accountHint
      ? t(`chat.contextWindowAccount.${accountHint}`)
      : usage.contextWindowFallback && t('chat.contextWindowUnknown'),
    usedLine,
    used !== undefined &&
      (window
        ? t('chat.contextTokens', { used: short(used), total: short(window) })
        : t('chat.tokensUsed', { used: short(used) })),
    (read ?? write) !== undefined &&
      t('chat.contextCache', { pct: percent(read ?? 0, used ?? 0), read: short(read ?? 0), write: short(write ?? 0) }),
  ];
  // `pathLength` makes the circle 100 long, so a dash of 25 draws a quarter. At 0 there is no arc
  // but still a number; the dash sign stands for an unknown share.
  return (
    <span
      className="gauge"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the focus shows its hint.
      tabIndex={0}
      role="img"
      aria-label={usedLine || t('chat.contextWindow')}
      aria-describedby={hintId}
    >
      <svg width={26} height={26} aria-hidden="true">
        <circle cx={13} cy={13} r={11.5} />
        {Boolean(pct) && <circle cx={13} cy={13} r={11.5} pathLength={100} strokeDasharray={`${pct} 100`} />}
        <text x={13} y={13.5}>
          {pct ?? '—'}
        </text>
      </svg>
      <span className="tip" id={hintId}>
        <strong>{t('chat.contextWindow')}</strong>
        {lines.filter(Boolean).join('\n')}
      </span>
    </span>
  );
}
