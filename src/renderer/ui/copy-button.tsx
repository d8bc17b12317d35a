import { useEffect, useState } from 'react';
import { type Copied, putOnClipboard } from '../copying/index.ts';
import { useI18n } from '../i18n/index.ts';
import { Button, IconButton } from './button.tsx';
import { toast } from './toast.tsx';

const SAID_MS = 1500;

interface CopyButtonProps {
  text: string;
  /** Makes of the text what is copied, where it isn't the text itself. */
  as?: (text: string) => Copied;
  /** What it copies, where "Copy" says too little. */
  label?: string;
  /** Shows the label beside the icon. */
  worded?: boolean;
}

/** Copies a text and says so for a moment. */
export function CopyButton({ text, as, label, worded }: CopyButtonProps) {
  const { t } = useI18n();
  const [copied, setCopied] = useState(false);

  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), SAID_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = () =>
    putOnClipboard(as?.(text) ?? { text }).then(
      () => setCopied(true),
      () => toast(t('common.copyFailed'), { id: 'copy-failed', tone: 'bad' }),
    );
  const icon = copied ? 'check' : 'copy';
  const name = copied ? t('common.copied') : (label ?? t('common.copy'));
  return worded ? (
    <Button kind="quiet" icon={icon} onClick={copy}>
      {name}
    </Button>
  ) : (
    <IconButton icon={icon} label={name} onClick={copy} />
  );
}
