/*
 * Shows one trouble at a time in a banner: an unsaved call first, then an error, then left-over
 * words. Its button acts on the one shown, so the next in line appears once that is settled.
 */
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button, IconButton } from '../../ui/index.ts';
import type { ChatVoice } from '../chat-voice.ts';

/** What went wrong. Words that aren't stored come first: they alone can still be lost. */
export function VoiceNotice({ voice }: { voice: ChatVoice }) {
  const { t } = useI18n();
  const error = useStore(voice.error);
  const leftOver = useStore(voice.leftOver);
  const unsaved = useStore(voice.calls.state, ({ saveState }) => saveState === 'retry');
  // Empty texts count as nothing to show, which is why dismissing sets ''.
  if (!unsaved && !error && !leftOver) return null;

  function act(): void {
    voice.host().composer()?.focus(); // The pressed button goes.
    if (unsaved) voice.calls.retrySave();
    else (error ? voice.error : voice.leftOver).set('');
  }
  // An unsaved call can only be retried here, not dismissed.
  const action = unsaved ? (
    <Button size="small" onClick={act}>
      {t('voice.retrySave')}
    </Button>
  ) : (
    <IconButton icon="close" label={t('voice.dismiss')} onClick={act} />
  );
  return (
    <Banner tone="bad" className="voice-notice" actions={action}>
      {unsaved ? t('voice.unsaved') : error || leftOver}
    </Banner>
  );
}
