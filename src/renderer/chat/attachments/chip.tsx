/*
 * Draws attachments as chips: a picture as a thumbnail that opens a lightbox, anything else as an
 * icon with its name. AttachmentChips draws a list of them and ties each chip's image error to the
 * id of its attachment. Whether a chip can be removed depends on the caller alone.
 */
import { useState } from 'react';
import type { ChatAttachment } from '../../../shared/chat/attachment.ts';
import { isStoredPictureName } from '../../../shared/history/images.ts';
import { useI18n } from '../../i18n/index.ts';
import { Icon, IconButton } from '../../ui/index.ts';
import { Lightbox, useMediaContextMenu } from '../media/index.ts';
import './attachments.css';

interface AttachmentChipProps {
  attachment: ChatAttachment;
  /**
   * Without it the chip has no remove button.
   */
  onRemove?: () => void;
  /** The thumbnail could not be drawn. */
  onImageError?: () => void;
}

/** One attachment, in the text field and in the transcript alike. A picture opens large. */
export function AttachmentChip({ attachment, onRemove, onImageError }: AttachmentChipProps) {
  const { t, locale } = useI18n();
  const { kind, size } = attachment;
  const isNamed = kind !== 'image' || !isStoredPictureName(attachment.name);
  // The match is greedy and stops before the last dot, so only the ending survives: "a.b.png"
  // becomes the translated word and ".png". A name without a dot stays as it is.
  const name = isNamed ? attachment.name : attachment.name.replace(/^.*(?=\.)/, t('chat.worktree.imageLabel'));
  // An image without data ends up with the icon, like any other file.
  const picture = kind === 'image' ? attachment.dataUrl : '';
  const [enlarged, setEnlarged] = useState(false);
  const onContextMenu = useMediaContextMenu({ src: picture, name });

  // Zero stands for "not compressed" and can't exceed `size`, so the tooltip then gives one size
  // only.
  const before = (kind === 'image' && attachment.originalSize) || 0;
  const sizes =
    before > size
      ? t('reading.attachCompressed', { before: shortSize(before, locale), after: shortSize(size, locale) })
      : shortSize(size, locale);
  // The tooltip leaves out a size of 0, which folder references carry.
  return (
    <span className={`chip ${kind}`} data-tip={size === 0 ? name : `${name} (${sizes})`}>
      {picture ? (
        <button type="button" aria-label={name} onClick={() => setEnlarged(true)} onContextMenu={onContextMenu}>
          <img src={picture} alt="" decoding="async" onError={onImageError} />
          {isNamed && <bdi className="cut">{name}</bdi>}
        </button>
      ) : (
        <>
          <Icon name={kind === 'folder-ref' ? 'folder' : 'file'} />
          <bdi className="cut">{name}</bdi>
        </>
      )}
      {onRemove && (
        <IconButton
          icon="close"
          label={t('reading.removeNamed', { name })}
          hint={t('chat.removeAttachment')}
          onClick={onRemove}
        />
      )}
      {enlarged && <Lightbox shown={picture} src={picture} name={name} onClose={() => setEnlarged(false)} />}
    </span>
  );
}

interface AttachmentChipsProps {
  attachments: readonly ChatAttachment[] | undefined;
  onImageError?: (id: string) => void;
}

/** What a message or a tool's result came with. */
export function AttachmentChips({ attachments, onImageError }: AttachmentChipsProps) {
  // An empty list draws nothing at all, not even the box around it.
  return attachments?.length ? (
    <div className="files">
      {attachments.map((one) => (
        <AttachmentChip key={one.id} attachment={one} onImageError={() => onImageError?.(one.id)} />
      ))}
    </div>
  ) : null;
}

function shortSize(bytes: number, locale: string): string {
  // The power of 1024 picks the unit: 1536 bytes give log2 of about 10.6, so power 1 and "1.5 KB"
  // in English. The lower bound keeps 0 bytes away from a logarithm of minus infinity, and the
  // upper one stops at GB.
  const power = Math.min(3, Math.floor(Math.log2(Math.max(1, bytes)) / 10));
  return `${(Math.round((bytes / 1024 ** power) * 10) / 10).toLocaleString(locale)} ${['B', 'KB', 'MB', 'GB'][power]}`;
}
