import { type MouseEvent, useState } from 'react';
import {
  type Copied,
  copiedAsTyped,
  copiedParts,
  copiedSelection,
  copiedTogether,
  putOnClipboard,
} from '../../copying/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { pause } from '../../pause.ts';
import { MenuAt, MenuItem, type MenuPlace, menuPlace, toast } from '../../ui/index.ts';
import { isBubbleMessage } from '../rows/index.ts';
import type { ShownTranscript } from './earlier/sessions.ts';
import { copiedAnswer } from './markdown/copied-answer.ts';
import { bubbleText } from './message/bubble-text.ts';

const SLICE_MS = 30;
/** Whoever waited this long may have pasted too early. */
const NOTICED_MS = 1000;

interface Opened {
  place: MenuPlace;
  selected: Copied;
  link: string | undefined;
  /** The text of the message under the pointer. */
  message: Element | null;
}

/** The menu at the pointer. Only some rows are drawn at a time, so selecting all could never copy a whole chat. */
export function useTranscriptMenu({ rows, showAllEarlier }: ShownTranscript, profile: string) {
  const { t } = useI18n();
  const [opened, setOpened] = useState<Opened>();

  function onContextMenu(event: MouseEvent<HTMLElement>) {
    const target = event.target as Element;
    // A text field has the window's own menu, and a dialog opened from a row is no part of the list.
    if (event.defaultPrevented || target.closest('input, textarea') || !event.currentTarget.contains(target)) return;
    event.preventDefault();
    setOpened({
      place: menuPlace(event),
      selected: copiedSelection(),
      link: target.closest('a')?.getAttribute('href') ?? undefined,
      message: target.closest('.unit')?.querySelector('.prose, .said > p') ?? null,
    });
  }

  async function copy(copied: Copied, done?: () => void) {
    await putOnClipboard(copied).then(done, () => toast(t('common.copyFailed'), { tone: 'bad' }));
  }

  async function copyChat() {
    const began = performance.now();
    try {
      await showAllEarlier(profile);
    } catch {
      return toast(t('reading.earlierFailed'), { tone: 'bad' }); // Nobody would notice what is missing.
    }
    const texts: Copied[] = [];
    let restedAt = began;
    for (const row of rows().filter(isBubbleMessage)) {
      const text = bubbleText(row).trim();
      if (!text) continue;
      const isUser = row.role === 'user';
      const name = `${isUser ? t('reading.you') : 'Quorvel'}:`;
      texts.push(copiedParts([{ tag: 'p', parts: [{ tag: 'strong', parts: [name] }] }]));
      texts.push(isUser ? copiedAsTyped(text) : copiedAnswer(text));
      if (performance.now() - restedAt < SLICE_MS) continue;
      await pause(0); // Thousands of answers take seconds, in which the window goes on.
      restedAt = performance.now();
    }
    await copy(copiedTogether(texts), () => {
      if (performance.now() - began > NOTICED_MS) toast(t('common.copied'));
    });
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
      {selected.text && <MenuItem onSelect={() => copy(selected)}>{t('common.copy')}</MenuItem>}
      {link && (
        <MenuItem onSelect={() => copy({ text: link.replace(/^mailto:/i, '') })}>{t('reading.copyLink')}</MenuItem>
      )}
      {message && (
        <MenuItem onSelect={() => getSelection()?.selectAllChildren(message)}>{t('reading.selectMessage')}</MenuItem>
      )}
      <MenuItem onSelect={() => void copyChat()}>{t('reading.copyChat')}</MenuItem>
    </MenuAt>
  );
  return { onContextMenu, menu };
}
