import type { MouseEvent } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';

interface Media {
  src: string;
  name: string;
}

/** A handler for the menu at the pointer, with "Open" and "Save as…". */
export function useMediaContextMenu({ src, name }: Media): (event: MouseEvent) => void {
  const { t } = useI18n();
  return (event) => {
    event.preventDefault();
    event.stopPropagation();
    window.ostrelAPI.showMediaMenu(src, name, { open: t('chat.media.open'), saveAs: t('chat.media.saveAs') });
  };
}

/** Asks where to save it, and says so when that fails. */
export function useSaveMedia({ src, name }: Media): () => void {
  const { t } = useI18n();
  return () => {
    window.ostrelAPI.saveMediaFile(src, name).catch(() => toast(t('reading.saveFailed', { name }), { tone: 'bad' }));
  };
}
