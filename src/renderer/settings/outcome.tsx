import { useEffect, useRef } from 'react';
import { gapAfter } from '../i18n/index.ts';
import { plainly, refusalOf } from '../refusal.ts';
import { Banner, type Tone } from '../ui/index.ts';

/** How something ended, in the user's words. */
export interface Outcome {
  tone: Tone;
  text: string;
  /** A path, or what the engine or the system said. */
  detail?: string;
  /** What to know before anything is done with it. */
  note?: string;
}

/** What the store of a pane is made with. */
export interface PaneScope {
  profile: string;
  /** Hands the outcome back; when nobody is looking at the pane any more, a toast tells it too. */
  tell(outcome: Outcome): Outcome;
}

export const failed = (text: string, failure?: unknown): Outcome => ({
  tone: 'bad',
  text,
  detail: plainly(refusalOf(failure)),
});

export function OutcomeBanner({ outcome }: { outcome?: Outcome }) {
  const box = useRef<HTMLDivElement>(null);
  // Below a long form it would be said where nobody looks.
  useEffect(() => void (outcome && box.current?.scrollIntoView({ block: 'nearest' })), [outcome]);
  if (!outcome) return null;
  return (
    <div ref={box} className="outcome">
      <Banner tone={outcome.tone}>
        {outcome.text}
        {gapAfter(outcome.text)}
        {outcome.detail && <bdi className="soft">{outcome.detail}</bdi>}
        {outcome.note && <p>{outcome.note}</p>}
      </Banner>
    </div>
  );
}
