import { useI18n } from '../../i18n/index.ts';
import { AppModal, AppModalTitle, Button, IconButton } from '../../ui/index.ts';
import { useMediaContextMenu, useSaveMedia } from './use-media-menu.ts';
import './media.css';

interface LightboxProps {
  /** What the page can draw of it. */
  shown: string;
  /** Where it came from. */
  src: string;
  name: string;
  onClose(): void;
}

/** A picture as large as the window allows. */
export function Lightbox({ shown, src, name, onClose }: LightboxProps) {
  const { t } = useI18n();
  const onContextMenu = useMediaContextMenu({ src, name });
  const save = useSaveMedia({ src, name });
  return (
    <AppModal open onOpenChange={onClose} className="lightbox">
      <header>
        <AppModalTitle className="fill cut">{name}</AppModalTitle>
        <Button size="small" icon="download" onClick={save}>
          {t('chat.media.saveImage')}
        </Button>
        <IconButton icon="close" label={t('common.close')} onClick={onClose} />
      </header>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: Escape closes it too. */}
      <img src={shown} alt={name} referrerPolicy="no-referrer" onClick={onClose} onContextMenu={onContextMenu} />
    </AppModal>
  );
}
