import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { useStore } from '../../../store.ts';
import { Button, toast } from '../../../ui/index.ts';
import { isBubbleMessage } from '../../rows/index.ts';
import type { ShownTranscript } from './sessions.ts';

interface EarlierOfferProps {
  transcript: ShownTranscript;
  profile: string;
  /** Called before anything moves. */
  onShow(): void;
}

/** Stands above the summary of a compressed conversation, and leads to what it sums up. */
export function EarlierOffer({ transcript, profile, onShow }: EarlierOfferProps) {
  const { t } = useI18n();
  const { busy, ended } = useStore(transcript.earlier);
  const isSummedUp = useSyncExternalStore(transcript.subscribe, transcript.isSummedUp);
  const read = () => transcript.showEarlier(profile).catch(() => toast(t('reading.earlierFailed'), { tone: 'bad' }));

  // After a summary alone the page would look as if the conversation were lost.
  const fillBlank = useEffectEvent(() => {
    if (!transcript.rows().some(isBubbleMessage)) void read();
  });
  useEffect(() => {
    if (isSummedUp) fillBlank();
  }, [isSummedUp]);

  if (!isSummedUp) return null;
  if (ended) return <p className="earlier note soft">{t('reading.noEarlier')}</p>;

  function show(button: HTMLElement) {
    onShow();
    button.closest<HTMLElement>('.transcript')?.focus({ preventScroll: true }); // The button may go.
    void read();
  }
  return (
    <div className="earlier">
      <Button kind="quiet" size="small" busy={busy} onClick={(event) => show(event.currentTarget)}>
        {t('reading.showEarlier')}
      </Button>
    </div>
  );
}
