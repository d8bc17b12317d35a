/*
 * Lists the notices of the connected box with their read marks, and the client version that the
 * box publishes. The hook asks for the unread ids and hands them, with markRead, to the tab as
 * props. Opening a notice calls markRead, whose reply replaces the ids and so changes the badges.
 */
import { useEffect, useState } from 'react';
import type { IntranetStatus, PresentationResult } from '../../../shared/boxes/status.ts';
import { Badge, Button, Card, Disclosure, Empty } from '../../ui/index.ts';
import type { TabProps } from './use-box.ts';
import { useWords } from './words.tsx';

/** Which notices are unread. Keyed by value: reading the status again asks nothing. */
export function useNotices({ contextId, snapshot }: IntranetStatus) {
  // The ids are stored with the key they were asked for, so that they can be told from those of
  // another context or list.
  const [view, setView] = useState<{ key: string; ids: string[] }>();
  // A string compares by value: context c1 with notices n1 and n2 gives the same key for each new
  // snapshot object, and the effect does not run again. A new notice or another context changes
  // it.
  const key = snapshot ? JSON.stringify([contextId, snapshot.notices.map(({ id }) => id)]) : '';
  useEffect(() => {
    if (!key || !contextId) return;
    // Turned off by the cleanup, so an answer that arrives after the key has changed or the
    // component is gone is dropped.
    let isWanted = true;
    const take = ({ unreadNoticeIds: ids }: PresentationResult) => isWanted && ids && setView({ key, ids });
    window.ostrelAPI.intranetPresentation('unread', contextId).then(take, () => {}); // No marks, rather than wrong ones.
    return () => {
      isWanted = false;
    };
  }, [key, contextId]);

  async function markRead(id: string): Promise<void> {
    const reply = await window.ostrelAPI.intranetPresentation('mark-read', contextId ?? '', id).catch(() => undefined); // It stays unread.
    if (reply?.unreadNoticeIds) setView({ key, ids: reply.unreadNoticeIds });
  }
  // Ids under another key count as unknown, not as empty: undefined hides the badges, whereas an
  // empty list would mark each notice as read.
  return { unread: view?.key === key ? view.ids : undefined, markRead };
}

export function NoticesTab({
  box,
  snapshot: { notices, client },
  unread,
  markRead,
}: TabProps & ReturnType<typeof useNotices>) {
  const { say, displayTime } = useWords();
  // An answer of false and a rejected call both end in box.fail.
  const download = () => window.ostrelAPI.openIntranetDownload().then((opened) => opened || box.fail(), box.fail);
  return (
    <section className="stack" aria-label={say('notices')}>
      {notices.length === 0 && <Empty icon="bell" title={say('noNotices')} />}
      {notices.map(({ id, title, body, publishedAt }) => (
        <Card
          key={`${box.status.contextId} ${id}`}
          icon="bell"
          title={title}
          end={
            unread &&
            (unread.includes(id) ? <Badge tone="accent">{say('unread')}</Badge> : <Badge>{say('read')}</Badge>)
          }
        >
          <time className="note" dateTime={publishedAt}>
            {displayTime(publishedAt)}
          </time>
          <Disclosure summary={say('openNotice')} onOpenChange={(open) => open && markRead(id)}>
            <p className="notice-body" dir="auto">
              {body}
            </p>
          </Disclosure>
        </Card>
      ))}
      {(client.updateAvailable || client.latestVersion || client.downloadUrl) && (
        <Card
          icon="download"
          title={say(client.updateAvailable ? 'updateAvailable' : 'publishedVersion')}
          end={
            client.downloadUrl && (
              <Button size="small" onClick={download}>
                {say('download')}
              </Button>
            )
          }
        >
          {client.latestVersion && (
            <p>{say('labelled', { label: say('publishedVersion'), value: client.latestVersion })}</p>
          )}
        </Card>
      )}
    </section>
  );
}
