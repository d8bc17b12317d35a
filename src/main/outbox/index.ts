/** Messages that were sent and that the engine may not have yet. */
import type { outboxChannels } from '../../bridge/channels/outbox.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { Caller } from '../../platform/types.ts';
import type { SentMessage, UnreadMessage } from '../../shared/chat/sent-message.ts';
import { enginePlaceOf } from '../../shared/engine/connection.ts';
import { getConnectionConfig } from '../engine-files/index.ts';
import { gatewayOwnershipProbe, isMarkedAlive, type ProcessMark } from '../processes/index.ts';
import { isValidProfileName, profileExists } from '../profile-paths/index.ts';
import { readMessages, removeMessage, type StoredMessage, writeFiles, writeMessage } from './folder.ts';

export { attachedToMessages } from './folder.ts';

export function createOutbox() {
  /** The page that still knows what becomes of a message. */
  const owners = new Map<string, Caller>();
  /** The engine that was connected at Enter. What becomes of a message may be learnt under another one. */
  const engines = new Map<string, string>();
  /** When each agent of this computer was last written to, by a clock that nobody sets. */
  const lastSent = new Map<string, number>();
  let closed = false;
  /** Nothing until it is known when this process began, which is long before the first message. */
  let own: { owner?: ProcessMark } = {};
  void gatewayOwnershipProbe.getOwnStartIdentity().then((startTime) => {
    if (startTime !== null) own = { owner: { pid: process.pid, startTime } };
  });

  /** Whether nobody is left who knows what becomes of it. In doubt its Quorvel lives, and the next start looks again. */
  async function isOrphan({ id, owner }: StoredMessage): Promise<boolean> {
    const page = owners.get(id);
    if (page || !owner || isOwn(owner)) return page?.gone !== false;
    return (await isMarkedAlive(owner)) === false;
  }
  const isOwn = ({ pid, startTime }: ProcessMark) => pid === own.owner?.pid && startTime === own.owner.startTime;

  function keep(message: SentMessage): void {
    const { id, runId, profile, sessionId, sentAt, text, prompt, place, choices, hasLeft, isBack } = message;
    const engine = engines.get(id) ?? enginePlaceOf(getConnectionConfig());
    if (engine === 'local' && !engines.has(id)) lastSent.set(profile, performance.now());
    engines.set(id, engine);
    const optional = {
      ...(prompt !== undefined && { prompt }),
      ...(choices && { choices }),
      ...(hasLeft && { hasLeft }),
      ...(isBack && { isBack }),
    };
    writeMessage({ id, runId, profile, sessionId, sentAt, text, place, ...optional, engine, ...own });
  }

  /** Gives those for which the disk has no room: the page has their words only once more. */
  function keepUnread(unread: readonly UnreadMessage[]): ReturnType<typeof readMessages> {
    const stored = unread.length > 0 ? readMessages() : [];
    for (const { id, engine } of [...stored, ...unread]) if (engine && !engines.has(id)) engines.set(id, engine);
    const refused = unread.filter((message) => !isDone(() => keep(message)));
    return refused
      .filter(({ id }) => stored.every((it) => it.id !== id))
      .map((message) => ({ ...message, engine: engines.get(message.id) ?? '', attachments: [] }));
  }

  const handlers: Handlers<typeof outboxChannels> = {
    'keep-message': {
      fromPage(from, message) {
        owners.set(message.id, from); // also of one for which the disk has no room
        keep(message);
      },
    },
    'keep-message-files': (id, files) => {
      // The engine may have been quicker than the files.
      if (owners.has(id)) writeFiles(id, files);
    },
    'release-messages': (ids) => {
      if (closed) return;
      for (const id of ids) {
        owners.delete(id);
        engines.delete(id);
        removeMessage(id);
      }
    },
    'take-over-messages': {
      async fromPage(from, unread) {
        const unkept = keepUnread(unread);
        const connection = getConnectionConfig();
        const engine = enginePlaceOf(connection);
        const sent = [...readMessages(), ...unkept].filter((message) => message.engine === engine);
        const orphans = await Promise.all(sent.map(isOrphan));
        return sent.flatMap(({ attachments, ...message }, index) => {
          const { id, profile } = message;
          // Asked again: two pages may have waited for the same answer.
          if (!orphans[index] || owners.get(id)?.gone === false) return [];
          // Whoever deleted the profile meant its messages, too.
          if (connection.mode === 'local' && !(isValidProfileName(profile) && profileExists(profile))) {
            removeMessage(id);
            return [];
          }
          owners.set(id, from);
          engines.set(id, message.engine);
          isDone(() => writeMessage({ ...message, ...own })); // else it comes back without our mark
          const { engine: _, owner, ...kept } = message;
          return { ...kept, attachments };
        });
      },
    },
  };

  return {
    handlers,
    /** For whoever replaces the agent's conversations, which the user has agreed to at that time. */
    hasSentSince: (profile: string, time: number) => (lastSent.get(profile) ?? 0) >= time,
    /** What came back into new chats, whose texts have gone along with the guest who wrote them: these, and their like. */
    forgetReturned(ids: readonly string[]): void {
      const engine = enginePlaceOf(getConnectionConfig());
      for (const message of readMessages()) {
        const isLike = message.isBack && message.sessionId === null && message.engine === engine;
        if (isLike || ids.includes(message.id)) removeMessage(message.id);
      }
    },
    /** The engines are about to end under the page, which can't tell any more who has what. The next start asks the store. */
    close(): void {
      closed = true;
    },
  };
}

/** One that can't be kept holds none of the others back. */
function isDone(write: () => void): boolean {
  try {
    write();
    return true;
  } catch (error) {
    console.warn('[outbox] a message can’t be kept', error);
    return false;
  }
}
