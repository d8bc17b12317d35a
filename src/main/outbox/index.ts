/** Messages that were sent and that the engine may not have yet. */
import type { outboxChannels } from '../../bridge/channels/outbox.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { Caller } from '../../platform/types.ts';
import type { ConnectionConfig } from '../../shared/engine/connection.ts';
import { getConnectionConfig } from '../engine-files/index.ts';
import { isValidProfileName, profileExists } from '../profile-paths/index.ts';
import { readMessages, removeMessage, writeFiles, writeMessage } from './folder.ts';

export function createOutbox() {
  /** The page that still knows what becomes of a message. */
  const owners = new Map<string, Caller>();
  let closed = false;

  const handlers: Handlers<typeof outboxChannels> = {
    'keep-message': {
      fromPage(from, message) {
        const { id, runId, profile, sessionId, sentAt, text, prompt } = message;
        const engine = engineOf(getConnectionConfig());
        writeMessage({ id, runId, profile, sessionId, sentAt, text, ...(prompt !== undefined && { prompt }), engine });
        owners.set(id, from);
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
        removeMessage(id);
      }
    },
    'take-over-messages': {
      fromPage(from) {
        const connection = getConnectionConfig();
        const engine = engineOf(connection);
        const left = readMessages().filter(
          (message) => message.engine === engine && owners.get(message.id)?.gone !== false,
        );
        return left.flatMap(({ engine: _, ...message }) => {
          // Whoever deleted the profile meant its messages, too.
          const { id, profile } = message;
          const isGone = connection.mode === 'local' && !(isValidProfileName(profile) && profileExists(profile));
          if (isGone) removeMessage(id);
          else owners.set(id, from);
          return isGone ? [] : [message];
        });
      },
    },
  };

  return {
    handlers,
    /** The engines are about to end under the page, which can't tell any more who has what. The next start asks the store. */
    close(): void {
      closed = true;
    },
  };
}

/** Tells engines apart by where they run. Holds no key. */
function engineOf({ mode, remoteUrl, ssh }: ConnectionConfig): string {
  if (mode === 'local') return mode;
  return mode === 'remote' ? (URL.parse(remoteUrl)?.origin ?? '') : `${ssh.username}@${ssh.host}:${ssh.port}`;
}
