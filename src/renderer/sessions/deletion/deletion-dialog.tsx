import { useEffect, useId, useState } from 'react';
import type { SessionDeletionOwnership } from '../../../shared/history/items.ts';
import { quoted, useI18n } from '../../i18n/index.ts';
import { AppModal, AppModalTitle, Banner, Button, Check, Icon, IconButton, Spinner } from '../../ui/index.ts';
import { projectLabel } from '../project-labels.ts';
import { type DeletionOptions, useDeletion } from './use-deletion.ts';
import './deletion.css';

interface SessionDeletionDialogProps extends DeletionOptions {
  onCancel(): void;
  /** The conversation is at work: the dialog shows what would go, but can't be confirmed. */
  blocked?: boolean;
  /** Among many conversations: which of them are. Empty for one without a name. */
  busyTitles?: readonly string[];
  /** The first words of messages that were written there and not sent. */
  unsent?: readonly string[];
}

const WORDS = {
  single: {
    title: 'sessions.deleteConfirmTitle',
    close: 'sessions.deleteClose',
    question: 'sessions.deleteConfirm',
    segments: 'sessions.deleteSegmentDetails',
    action: 'sessions.deleteConfirmAction',
  },
  bulk: {
    title: 'sessions.deleteSelectedConfirmTitle',
    close: 'sessions.deleteSelectedClose',
    question: 'sessions.deleteSelectedConfirm',
    segments: 'sessions.deleteMultiSegmentDetails',
    action: 'sessions.deleteConfirmAction',
  },
  clear: {
    title: 'sessions.clearConfirmTitle',
    close: 'sessions.deleteClose',
    question: 'sessions.clearConfirm',
    segments: 'sessions.deleteSegmentDetails',
    action: 'sessions.clearConfirmAction',
  },
};

const RETRIABLE: readonly unknown[] = ['unverified', 'unreachable', 'notWritten'];

/** Says exactly what a deletion takes, and deletes just that. It is open as long as it is mounted. */
export function SessionDeletionDialog(props: SessionDeletionDialogProps) {
  const { onCancel, blocked = false, busyTitles = [], unsent = [], ...options } = props;
  const { t } = useI18n();
  const formId = useId();
  const { request, preview, status, checking, sending, isInFlight, checkAgain, confirm } = useDeletion(options);
  // Consent is given to one preview, and to no later one.
  const [consentedTo, setConsentedTo] = useState<unknown>();
  const [cancelButton, setCancelButton] = useState<HTMLButtonElement | null>(null);
  const words = WORDS[request.kind];
  const conversations = preview?.conversations ?? [];
  const needsConsent = conversations.some(isInProject);
  const ready = !blocked && preview !== undefined && (!needsConsent || consentedTo === preview);
  const close = () => isInFlight() || onCancel();

  // Without a preview the confirming button is disabled, and the focus would be lost with it.
  useEffect(() => {
    if (checking || !preview) cancelButton?.focus();
  }, [checking, preview, cancelButton]);

  return (
    <AppModal open onOpenChange={close} className="ask session-deletion">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keeps keys from the shortcuts of the window behind. */}
      <header onKeyDown={keepKey}>
        <Icon name="alert" size={20} className="bad" />
        <AppModalTitle className="fill">{t(words.title)}</AppModalTitle>
        <IconButton icon="close" label={t(words.close)} disabled={sending} onClick={close} />
      </header>
      <form
        id={formId}
        className="body"
        onKeyDown={keepKey}
        onSubmit={(event) => {
          event.preventDefault();
          event.stopPropagation();
          if (ready) void confirm();
        }}
      >
        {request.kind !== 'bulk' && request.title && <strong dir="auto">{request.title}</strong>}
        {preview && <p>{t(words.question, { count: conversations.length })}</p>}
        {unsent.length > 0 && <p>{t('sessions.deleteUnsent', { count: unsent.length, drafts: quoted(unsent) })}</p>}
        {blocked && (
          <Banner tone="warn">
            {request.kind === 'bulk' &&
              busyTitles.map((title, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: two conversations may have the same name.
                <p key={index} dir="auto">
                  <strong>{title || t('sessions.newConversation')}</strong>
                </p>
              ))}
            <p>{t(`sessions.deletionStatus.${busyTitles.length > 1 ? 'busyAmongMany' : 'busy'}`)}</p>
          </Banner>
        )}
        {status && <Banner tone="bad">{t(`sessions.deletionStatus.${status}`)}</Banner>}
        {checking && (
          <p className="ends" role="status">
            <Spinner /> {t('sessions.deletionStatus.checking')}
          </p>
        )}
        <Details conversations={conversations} segmentsKey={words.segments} />
        {needsConsent && (
          // biome-ignore lint/a11y/noLabelWithoutControl: the check is its control.
          <label className="tick">
            <Check
              checked={consentedTo === preview}
              disabled={sending}
              onChange={(given) => setConsentedTo(given && preview)}
            />
            {t('sessions.deleteProjectConsent')}
          </label>
        )}
      </form>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: as in the header. */}
      <footer onKeyDown={keepKey}>
        <Button ref={setCancelButton} disabled={sending} onClick={close}>
          {t('sessions.deleteCancel')}
        </Button>
        {!checking && !preview && RETRIABLE.includes(status) && (
          <Button onClick={checkAgain}>{t('sessions.deletionStatus.retry')}</Button>
        )}
        <Button type="submit" form={formId} kind="danger" busy={sending} disabled={!ready && !sending}>
          {t(sending ? 'sessions.deleteDeleting' : words.action)}
        </Button>
      </footer>
    </AppModal>
  );
}

/** Tab must reach the dialog itself, which leads it round. */
const keepKey = (event: { key: string; stopPropagation(): void }) => event.key === 'Tab' || event.stopPropagation();

const isInProject = ({ projectFolders }: SessionDeletionOwnership) => projectFolders.length > 0;

function Details({ conversations, segmentsKey }: { conversations: SessionDeletionOwnership[]; segmentsKey: string }) {
  const { t } = useI18n();
  const inProjects = conversations.filter(isInProject);
  const folders = [...new Set(inProjects.flatMap(({ projectFolders }) => projectFolders))];
  const projects = folders.map((folder) => projectLabel(folder, true)).join(t('sessions.projectSeparator'));
  const compressed = conversations.filter(({ segmentCount }) => segmentCount > 1);
  const segments = compressed.reduce((sum, { segmentCount }) => sum + segmentCount, 0);
  return (
    <>
      {inProjects.length > 0 && <p>{t('sessions.deleteProjectDetails', { count: inProjects.length, projects })}</p>}
      {segments > 0 && <p>{t(segmentsKey, { count: compressed.length, segments })}</p>}
    </>
  );
}
