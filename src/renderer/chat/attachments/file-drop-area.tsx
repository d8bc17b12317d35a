import { type ComponentProps, type DragEvent, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Icon } from '../../ui/index.ts';
import './attachments.css';

const holdsFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files');

/** A box that takes files dropped anywhere on it, and says so while they hover. Dragged text passes it by. */
export function FileDropArea({ onFiles, children, ...rest }: ComponentProps<'div'> & { onFiles(files: File[]): void }) {
  const { t } = useI18n();
  const [over, setOver] = useState(false);

  function claim(event: DragEvent): boolean {
    if (!holdsFiles(event)) return false;
    event.preventDefault();
    return true;
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has the button that attaches files.
    <div
      {...rest}
      onDragOver={(event) => {
        if (!claim(event)) return;
        event.dataTransfer.dropEffect = 'copy';
        setOver(true);
      }}
      onDragLeave={(event) => event.currentTarget.contains(event.relatedTarget as Node | null) || setOver(false)}
      onDrop={(event) => {
        setOver(false);
        if (!claim(event)) return;
        if (event.dataTransfer.files.length > 0) onFiles([...event.dataTransfer.files]);
      }}
    >
      {children}
      {over && (
        <div className="drop-overlay" aria-hidden="true">
          <Icon name="clip" size={28} />
          {t('chat.dropToAttach')}
        </div>
      )}
    </div>
  );
}
