/*
 * Takes one bundle archive from a drop or the file chooser through checking and installing. Both
 * ways lead into `importFrom`, which keeps the busy state and reports to the caller; `install`
 * does the work and answers with a text only if something failed. Choosing and importing are
 * tracked apart, so an outdated answer of either is dropped.
 */
import { useState } from 'react';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { DropZone, Icon, Spinner, useConfirm } from '../../ui/index.ts';
import { useLatest } from '../../use-latest.ts';
import { failureText, problemsText, rejection } from '../failure-text.ts';
import { installAskingForPlugins } from '../plugin-question.tsx';

interface BundleDropProps {
  profile: string;
  onError(text: string | undefined): void;
  onImported(): Promise<void>;
}

/** Takes an archive, dropped or chosen: first checked, then installed. The new card is all that says it worked. */
export function BundleDrop({ profile, onError, onImported }: BundleDropProps) {
  const api = window.ostrelAPI;
  const { t } = useI18n();
  const [busy, setBusy] = useState(false);
  const [confirm, question] = useConfirm();
  // The import is counted only once an archive is there, so a chooser closed without a choice
  // doesn't outdate an import.
  const [beginChoosing, beginImport] = [useLatest(), useLatest()];

  /** What went wrong, if anything did. */
  async function install(archive: string, isCurrent: () => boolean): Promise<string | undefined> {
    const { ok, errors, unpacking } = await api.validateBundle(archive);
    const reasons = unpacking ? t('skills.unpackFailed', { reason: failureText(unpacking) }) : problemsText(errors);
    if (!ok) return t('extensions.validateFailed') + reasons;
    // No text means no failure: an import that was overtaken during the check stops before
    // anything is installed.
    if (!isCurrent()) return undefined;
    const result = await installAskingForPlugins((agreed) => api.installBundle(archive, profile, agreed), confirm);
    // An absent result counts as no failure too, so no error is shown for it.
    if (!result || result.success) return undefined;
    // A conflict's sentence says by itself that it failed.
    return (result.error === 'bundle-name-conflict' ? '' : t('extensions.installFailed')) + failureText(result);
  }

  async function importFrom(choice: Promise<string>): Promise<void> {
    const isStillWanted = beginChoosing();
    const archive = await choice.catch(() => ''); // there is no chooser for an engine elsewhere
    if (!archive || !isStillWanted()) return;
    const isCurrent = beginImport();
    // Takes away the message of an earlier import before this one starts.
    onError(undefined);
    await whileBusy(setBusy, async () => {
      const error = await install(archive, isCurrent).catch(
        (failure) => t('extensions.installFailed') + failureText(rejection(failure)),
      );
      // An overtaken import reports neither its error nor its success.
      if (!isCurrent()) return;
      if (error) onError(error);
      else await onImported();
    });
  }

  // Only the first of several dropped files is taken. The button has `aria-disabled` instead of
  // `disabled`, which keeps it focusable while busy, so its click handler has to check `busy`
  // itself.
  return (
    <DropZone disabled={busy} actions={null} onDrop={([file]) => file && importFrom(api.getPathForFile(file))}>
      <button
        type="button"
        className="hit ends"
        aria-disabled={busy}
        onClick={() => busy || importFrom(api.pickBundleFile())}
      >
        {busy ? <Spinner /> : <Icon name="upload" />}
        {t(busy ? 'extensions.importing' : 'extensions.dropzone')}
      </button>
      {question}
    </DropZone>
  );
}
