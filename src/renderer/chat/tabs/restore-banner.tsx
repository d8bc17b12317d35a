import { useEffect, useRef } from 'react';
import { SSH_HISTORY_UNAVAILABLE } from '../../../shared/engine/remote-failure.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, IconButton, moveFocus } from '../../ui/index.ts';
import { usePolling } from '../../use-polling.ts';
import { onWindowEvent } from '../../window-events.ts';
import { tabTitle } from '../runs/index.ts';
import { runTitle } from './labels.ts';
import type { ChatTabs } from './tabs.ts';
import { useChatTabs } from './use-chat-tabs.ts';

const ASK_AGAIN_MS = 2000;

/** Says that a conversation's history could not be read, and tries again: by itself once a far engine answers. */
export function RestoreBanner({ tabs }: { tabs: ChatTabs }) {
  const { t } = useI18n();
  const { restoreError: failed, runs } = useChatTabs(tabs);
  const again = useRef<HTMLButtonElement>(null);
  usePolling(tabs.retryOnceReadable, ASK_AGAIN_MS, failed?.reason !== undefined, (news) =>
    onWindowEvent('engine-line-back', () => news()),
  );
  // Not back to the field of the chat in front, also from a dialog that is fading out: the next words are for the other.
  useEffect(() => {
    const isLost = document.activeElement?.matches('body, .scrim[data-state="closed"] *');
    if (failed && isLost) moveFocus(again.current);
  }, [failed]);
  if (!failed) return null;

  const title =
    failed.kind === 'run'
      ? runTitle(runs.find(({ runId }) => runId === failed.runId))
      : tabTitle(failed.metadata?.title ?? '');
  const reason = failed.reason === SSH_HISTORY_UNAVAILABLE ? t('remote.sshHistoryUnavailable') : failed.reason;
  return (
    <Banner
      tone="bad"
      className="restore"
      actions={
        failed.isFinal ? (
          <IconButton ref={again} icon="close" label={t('common.close')} onClick={tabs.dropRestore} />
        ) : (
          <Button ref={again} size="small" onClick={() => tabs.retryRestore()}>
            {t('common.retry')}
          </Button>
        )
      }
    >
      {title && (
        <p dir="auto">
          <strong>{title}</strong>
        </p>
      )}
      <p>{reason || t('common.errorMessage')}</p>
    </Banner>
  );
}
