import { type MouseEvent, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { MenuAt, MenuItem, type MenuPlace, menuPlace, toast } from '../../ui/index.ts';
import { type ChatMessage, isBubbleMessage } from '../rows/index.ts';
import { bubbleText } from './message/bubble-text.ts';

interface Opened {
  place: MenuPlace;
  selected: string;
  link: string | undefined;
  /** The text of the message under the pointer. */
  message: Element | null;
}

/** The menu at the pointer. Only some rows are drawn at a time, so selecting all could never copy a whole chat. */
export function useTranscriptMenu(rows: () => readonly ChatMessage[]) {
  const { t } = useI18n();
  const [opened, setOpened] = useState<Opened>();

  function onContextMenu(event: MouseEvent<HTMLElement>) {
    const target = event.target as Element;
    // A text field has the window's own menu, and a dialog opened from a row is no part of the list.
    if (event.defaultPrevented || target.closest('input, textarea') || !event.currentTarget.contains(target)) return;
    event.preventDefault();
    setOpened({
      place: menuPlace(event),
      selected: getSelection()?.toString() ?? '',
      link: target.closest('a')?.getAttribute('href') ?? undefined,
      message: target.closest('.unit')?.querySelector('.prose, .said > p') ?? null,
    });
  }

  function copy(text: string) {
    window.ostrelAPI.copyToClipboard(text).catch(() => toast(t('common.copyFailed'), { tone: 'bad' }));
  }

  function chatAsText(): string {
    const said = rows()
      .filter(isBubbleMessage)
      .map((row) => ({ name: row.role === 'user' ? t('reading.you') : 'Quorvel', text: bubbleText(row).trim() }));
    return said.flatMap(({ name, text }) => (text ? `**${name}:**\n\n${text}` : [])).join('\n\n');
  }

  if (!opened) return { onContextMenu, menu: null };
  const { place, selected, link, message } = opened;
  const menu = (
    <MenuAt
      key={`${place.x} ${place.y}`}
      place={place}
      label={t('chat.historyRegion')}
      onClose={() => setOpened(undefined)}
    >
      {selected && <MenuItem onSelect={() => copy(selected)}>{t('common.copy')}</MenuItem>}
      {link && <MenuItem onSelect={() => copy(link.replace(/^mailto:/i, ''))}>{t('reading.copyLink')}</MenuItem>}
      {message && (
        <MenuItem onSelect={() => getSelection()?.selectAllChildren(message)}>{t('reading.selectMessage')}</MenuItem>
      )}
      <MenuItem onSelect={() => copy(chatAsText())}>{t('reading.copyChat')}</MenuItem>
    </MenuAt>
  );
  return { onContextMenu, menu };
}
