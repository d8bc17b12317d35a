import { type ComponentProps, type DragEvent, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Icon } from '../../ui/index.ts';
import './attachments.css';

const holdsFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files');

/** A box that takes files dropped anywhere on it, and says so while they hover. Dragged text passes it by. */
export function FileDropArea({ onFiles, children, ...rest }: ComponentProps<'div'> & { onFiles(files: File[]): void }) {
  const { t } = useI18n();
  // A drag enters each element before it leaves the last one, so they are counted.
  const [depth, setDepth] = useState(0);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has the button that attaches files.
    <div
      {...rest}
      onDragEnter={(event) => {
        if (!holdsFiles(event)) return;
        event.preventDefault();
        setDepth((now) => now + 1);
      }}
      onDragOver={(event) => {
        if (!holdsFiles(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'copy';
      }}
      onDragLeave={() => setDepth((now) => Math.max(0, now - 1))}
      onDrop={(event) => {
        if (!holdsFiles(event)) return;
        event.preventDefault();
        setDepth(0);
        if (event.dataTransfer.files.length > 0) onFiles([...event.dataTransfer.files]);
      }}
    >
      {children}
      {depth > 0 && (
        <div className="drop-overlay" aria-hidden="true">
          <Icon name="clip" size={28} />
          {t('chat.dropToAttach')}
        </div>
      )}
    </div>
  );
}
