/*
 * Starts a peer whose protocol first replays a history and sets the voice, and opens the
 * microphone after the service has confirmed both. `opened` sends the set-up, and `receive`
 * strikes each confirmation from `awaited`. Other events go on to `onEvent`, and an error event
 * fails the line.
 */
import { fieldsOf } from '../../../shared/record.ts';
import type { HistoryLine, LiveVoice } from '../../../shared/voice/live.ts';
import { startPeer } from '../live/peer/peer.ts';
import type { CallEvent, Line, LivePeerOptions, Protocol } from '../live/peer/protocol.ts';

interface RealtimeOptions {
  /** Replayed into the conversation before the microphone opens. */
  history: readonly HistoryLine[];
  voice: LiveVoice;
  onContextReady(): void;
  onEvent(event: CallEvent): void;
}

export const startRealtimeDevPeer = (options: LivePeerOptions & RealtimeOptions) =>
  startPeer(options, (line) => realtimeProtocol(line, options));

function realtimeProtocol(line: Line, { history, voice, onContextReady, onEvent }: RealtimeOptions): Protocol {
  const items = history.map(({ role, text }) => ({
    type: 'message',
    id: `ctx_${crypto.randomUUID().replaceAll('-', '').slice(0, 24)}`,
    role,
    content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }],
  }));
  /** What the service has yet to confirm: the ids of the items, and a voice that isn't its first. */
  const awaited = new Set<unknown>([...items.map(({ id }) => id), ...(voice === 'cedar' ? [voice] : [])]);

  // Gives the voice or the item id that an event confirms, and false for other event types. False
  // is never in `awaited`, so deleting it fails and the event is passed on.
  const confirmedBy = ({ type, session, item }: CallEvent) =>
    type === 'session.updated'
      ? fieldsOf(fieldsOf(fieldsOf(session).audio).output).voice
      : type === 'conversation.item.done' && fieldsOf(item).id;

  return {
    gathersFirst: false,
    withholdsMicrophone: awaited.size > 0,
    unconfirmed: awaited.size > 0 ? 'benchUnconfirmed' : undefined,
    isPatient: () => false,
    opened() {
      try {
        if (awaited.has(voice))
          line.send({ type: 'session.update', session: { type: 'realtime', audio: { output: { voice } } } });
        for (const item of items) line.send({ type: 'conversation.item.create', item });
      } catch {
        line.fail('benchSetUpFailed');
      }
    },
    // Two history lines and the voice cedar make three entries in `awaited`; the first two
    // confirmations are swallowed, and the third confirms the line and connects the microphone.
    // With no history and marin the set starts empty, so this branch is never reached and the
    // microphone isn't withheld.
    receive(event) {
      if (event.type === 'error') line.fail('benchError');
      else if (!awaited.delete(confirmedBy(event))) onEvent(event);
      else if (awaited.size === 0) {
        line.confirm();
        line.connectMic().then(onContextReady, () => line.fail('benchNoMicrophone'));
      }
    },
  };
}
