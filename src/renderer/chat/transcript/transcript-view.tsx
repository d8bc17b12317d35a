import { type KeyboardEvent, type ReactNode, type Ref, useImperativeHandle, useRef, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Boundary, classes } from '../../ui/index.ts';
import { ToolDisclosureProvider } from './disclosure.tsx';
import { EarlierOffer } from './earlier/offer.tsx';
import type { ShownTranscript } from './earlier/sessions.ts';
import { type ListHandle, MessageList, type MessageListProps } from './list/message-list.tsx';
import { useChatScroll } from './list/use-chat-scroll.ts';
import { useTranscriptMenu } from './transcript-menu.tsx';
import './transcript.css';

export interface TranscriptHandle {
  /** Goes to the newest row and stays with it. */
  followLatest(): void;
  /** Brings a row to the upper edge and the focus to its toggle. A row that isn't shown moves nothing. */
  jumpTo(messageId: string): void;
}

interface TranscriptViewProps extends Omit<MessageListProps, 'ref' | 'scroll' | 'transcript'> {
  ref?: Ref<TranscriptHandle>;
  transcript: ShownTranscript;
  profile: string;
  /** Stands there before the first row. */
  empty: ReactNode;
}

/** The scrolling region of a chat. */
export function TranscriptView({ ref, empty, profile, ...props }: TranscriptViewProps) {
  const { transcript, restorePosition } = props;
  const { t } = useI18n();
  const isEmpty = useSyncExternalStore(transcript.subscribe, () => transcript.rows().length === 0);
  const scroll = useChatScroll(restorePosition?.atBottom ?? true);
  const list = useRef<ListHandle>(null);
  const { menu, onContextMenu } = useTranscriptMenu(transcript, profile);
  useImperativeHandle(ref, () => ({ followLatest: scroll.followLatest, jumpTo: (id) => list.current?.jumpTo(id) }), [
    scroll,
  ]);

  /** The browser would glide there, and have every row on the way drawn. */
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.target !== event.currentTarget || event.shiftKey || (event.key !== 'Home' && event.key !== 'End')) return;
    event.preventDefault();
    if (event.key === 'End') scroll.followLatest();
    else event.currentTarget.scrollTop = 0;
  }

  return (
    <>
      <section
        className={classes('transcript', isEmpty && 'blank')}
        ref={scroll.container}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the history scrolls by keyboard.
        tabIndex={0}
        aria-label={t('chat.historyRegion')}
        onKeyDown={onKeyDown}
        onContextMenu={isEmpty ? undefined : onContextMenu}
      >
        <div className="turns" ref={scroll.content}>
          {isEmpty ? (
            empty
          ) : (
            <ToolDisclosureProvider>
              <Boundary>
                <EarlierOffer transcript={transcript} profile={profile} onShow={scroll.stopFollowing} />
                <MessageList ref={list} scroll={scroll} {...props} />
              </Boundary>
            </ToolDisclosureProvider>
          )}
        </div>
      </section>
      {menu}
    </>
  );
}
