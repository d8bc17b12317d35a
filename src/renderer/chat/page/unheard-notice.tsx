/*
 * Shows a banner with a stop button as long as the transcript's last row is an unfinished step. It
 * follows the transcript itself, so the banner goes once another kind of row comes last.
 */
import { useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button } from '../../ui/index.ts';
import type { ChatMessage } from '../rows/index.ts';
import type { Transcript } from '../transport/index.ts';
import { useOneAtATime } from '../use-one-at-a-time.ts';
import { wasStoppedAt } from './kept-stop.ts';

/**
 * Only the last row decides, and an empty transcript gives false. A tool call counts unless its
 * stop was kept; a question counts only if marked unanswered.
 */
const endsMidStep = (last?: ChatMessage): boolean =>
  (last?.kind === 'tool_call' && !wasStoppedAt(last.callId)) || (last?.kind === 'clarify' && last.unanswered === true);

interface UnheardNoticeProps {
  transcript: Transcript;
  onStop(): Promise<unknown>;
}

/** For a chat with an engine elsewhere that was left in the middle of a step: what that asked since then, nobody heard. */
export function UnheardNotice({ transcript, onStop }: UnheardNoticeProps) {
  const { t } = useI18n();
  const [busy, run] = useOneAtATime();
  // The snapshot is a boolean, so new rows redraw the banner only when the answer changes.
  const isMidStep = useSyncExternalStore(transcript.subscribe, () => endsMidStep(transcript.rows().at(-1)));
  if (!isMidStep) return null;
  return (
    <Banner
      className="above-composer"
      actions={
        <Button size="small" aria-disabled={busy || undefined} onClick={() => run(onStop)}>
          {t('chat.stop')}
        </Button>
      }
    >
      {t('chat.mayAsk')}
    </Banner>
  );
}
