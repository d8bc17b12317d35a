export type ReasoningLevel = 'none' | 'low' | 'medium' | 'high' | 'xhigh' | 'auto';

const SPELLINGS: Readonly<Record<string, ReasoningLevel>> = {
  none: 'none',
  false: 'none',
  disabled: 'none',
  minimal: 'low',
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'xhigh',
  max: 'xhigh',
  ultra: 'xhigh',
};

/** The level behind a hand-written value; "auto" for everything that names none. */
export function canonicalizeReasoningEffort(value: unknown): ReasoningLevel {
  const name = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return Object.hasOwn(SPELLINGS, name) ? (SPELLINGS[name] ?? 'auto') : 'auto';
}
