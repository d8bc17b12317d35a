/*
 * Tracks which notices of the connected box are unread, and lists them below what is known of a
 * client update. The hook is separate from the tab, so the pane can run it while another tab is in
 * front and mark the tab's label. It asks for the unread ids when the box or its set of notices
 * changes. Opening a notice sends its id, and the reply replaces the list.
 */
import { useEffect, useState } from 'react';
import type { BoxStatus, PresentationResult } from '../../../shared/boxes/status.ts';
import { Banner, Button, classes, Disclosure, Empty, Icon } from '../../ui/index.ts';
import type { TabProps } from './use-box.ts';
import { useWords } from './words.ts';

/** Which notices are unread. Keyed by value: reading the status again asks nothing. */
export function useNotices({ contextId, snapshot }: BoxStatus) {
  // The ids are stored with the key they were asked for, so a list for an earlier box can be told
  // apart.
  const [view, setView] = useState<{ key: string; ids: string[] }>();
  // For context 1:B1 with notices "one" and "two" this is ["1:B1",["one","two"]]. A status read
  // again with the same ids gives an equal string, so the effect doesn't run again.
  const key = snapshot ? JSON.stringify([contextId, snapshot.notices.map(({ id }) => id)]) : '';
  useEffect(() => {
    if (!key || !contextId) return;
    // Cleared when the key changes or the component goes, which drops an answer that comes too
    // late.
    let isWanted = true;
    const take = ({ unreadNoticeIds: ids }: PresentationResult) => isWanted && ids && setView({ key, ids });
    window.ostrelAPI.intranetPresentation('unread', contextId).then(take, () => {}); // No marks, rather than wrong ones.
    return () => {
      isWanted = false;
    };
  }, [key, contextId]);

  async function markRead(id: string): Promise<void> {
    const reply = await window.ostrelAPI.intranetPresentation('mark-read', contextId ?? '', id).catch(() => undefined); // It stays unread.
    const ids = reply?.unreadNoticeIds;
    // The answer for other notices, or another box, may have come meanwhile.
    if (ids) setView((held) => (held && held.key !== key ? held : { key, ids }));
  }
  // undefined means not known, unlike an empty list, which means all are read. The tab then shows
  // no dots and no read or unread words.
  return { unread: view?.key === key ? view.ids : undefined, markRead };
}

export function NoticesTab({
  box,
  snapshot: { notices, oddNotices, client },
  unread,
  markRead,
}: TabProps & ReturnType<typeof useNotices>) {
  const { say, displayTime } = useWords();
  // A download that reports false and one that throws both end in box.fail.
  const download = () => window.ostrelAPI.openIntranetDownload().then((opened) => opened || box.fail(), box.fail);
  // The context in each notice's key closes an opened notice when the box changes, even if the
  // next box uses the same ids.
  return (
    <div className="stack">
      {(client.updateAvailable || client.latestVersion || client.downloadUrl) && (
        <Banner
          actions={
            client.downloadUrl && (
              <Button size="small" onClick={download}>
                {say('download')}
                <Icon name="arrow" className="mirror" />
              </Button>
            )
          }
        >
          <strong>{say(client.updateAvailable ? 'updateAvailable' : 'publishedVersion')}</strong>
          {client.latestVersion && (
            <p className="soft">{say('labelled', { label: say('publishedVersion'), value: client.latestVersion })}</p>
          )}
        </Banner>
      )}
      {notices.length === 0 ? (
        <Empty icon="bell" title={say('noNotices')} />
      ) : (
        <section className="list" aria-label={say('notices')}>
          {notices.map(({ id, title, body, publishedAt }) => (
            <Disclosure
              key={`${box.status.contextId} ${id}`}
              onOpenChange={(open) => open && markRead(id)}
              summary={
                <>
                  <bdi>{title}</bdi>
                  {unread && <span className="hide">{say(unread.includes(id) ? 'unread' : 'read')}</span>}
                </>
              }
              actions={
                <>
                  <span className={classes('dot', !unread?.includes(id) && 'none')} />
                  <time className="note faint num" dateTime={publishedAt}>
                    {displayTime(publishedAt)}
                  </time>
                </>
              }
            >
              <p className="notice-body soft" dir="auto">
                {body}
              </p>
            </Disclosure>
          ))}
        </section>
      )}
      {oddNotices && <p className="soft">{say('oddNotices', { count: oddNotices })}</p>}
    </div>
  );
}
