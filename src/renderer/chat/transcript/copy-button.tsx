/*
 * A click copies through `window.ostrelAPI`; `copied` then swaps icon and label until an effect's
 * timer resets it.
 */
import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { IconButton } from '../../ui/index.ts';

/** Copies a text and says so for a moment. */
export function CopyButton({ text, label }: { text: string; label?: string }) {
  const { t } = useI18n();
  const [copied, setCopied] = useState(false);

  useEffect(() => {
    if (!copied) return;
    // Copying again within the 1.5 seconds leaves `copied` true, so the first timer keeps running
    // and isn't extended.
    const timer = setTimeout(() => setCopied(false), 1500);
    return () => clearTimeout(timer);
  }, [copied]);

  async function copy() {
    // Awaited first, so a rejected copy never shows the check mark.
    await window.ostrelAPI.copyToClipboard(text);
    setCopied(true);
  }
  return (
    <IconButton
      icon={copied ? 'check' : 'copy'}
      label={copied ? t('common.copied') : (label ?? t('common.copy'))}
      onClick={copy}
    />
  );
}
