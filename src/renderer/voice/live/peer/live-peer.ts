/*
 * Runs a live-service call over the shared peer connection and turns the service's events into
 * listener calls. Until session.started arrives, outgoing events are dropped and an ordinary
 * refusal ends the call; afterwards it is only a warning. Ends in good order close the line and
 * report onEnd, whereas other ends go through line.fail and reach onFailure instead.
 */
import { fieldsOf } from '../../../../shared/record.ts';
import { say } from '../../words.ts';
import { startPeer } from './peer.ts';
import type { CallEvent, Line, LivePeerOptions } from './protocol.ts';

export interface LiveListeners {
  onContextReady(): void;
  onEvent(event: CallEvent): void;
  /** The call goes on after these two. */
  onWarning(text: string): void;
  onDelegationConfigError(): void;
  /** The service hung up in good order. */
  onEnd(): void;
}

export type LivePeer = ReturnType<typeof startLivePeer>;

export function startLivePeer(options: LivePeerOptions & LiveListeners) {
  const { protocol, close, releaseInput, isClosed } = startPeer(options, (line) => liveProtocol(line, options));
  return {
    close,
    releaseInput,
    /** Dropped before the session has started, and after its end. */
    send: (event: CallEvent) => void (isClosed() || protocol.send(event)),
  };
}

function liveProtocol(line: Line, listeners: LiveListeners) {
  let started = false;

  function refused({ error }: CallEvent): void {
    // Tested before the state, so this refusal leaves the call open even ahead of session.started.
    if (fieldsOf(error).code === 'responses_validation_failed') listeners.onDelegationConfigError();
    else if (started) listeners.onWarning(say('call.requestRefused'));
    else line.fail('notStarted');
  }

  function ended({ reason }: CallEvent): void {
    if (reason === 'close_requested' || reason === 'remote_hangup') {
      // Closing first marks the peer closed, so the channel's own close is not reported as a lost
      // call.
      line.close();
      listeners.onEnd();
    } else line.fail(reason === 'expired' ? 'expired' : reason === 'connection_lost' ? 'lost' : 'ended');
  }

  return {
    gathersFirst: true,
    withholdsMicrophone: false,
    unconfirmed: 'timedOut' as const,
    isPatient: () => started,
    channelClosed: () => line.fail('lost'),
    receive(event: CallEvent): void {
      // A repeated session.started confirms nothing again, but like the first it still goes on to
      // onEvent.
      if (event.type === 'session.started' && !started) {
        started = true;
        line.confirm();
        listeners.onContextReady();
      }
      if (event.type === 'error') refused(event);
      else if (event.type === 'session.closed' || event.type === 'session.ended') ended(event);
      else listeners.onEvent(event);
    },
    send(event: CallEvent): void {
      try {
        if (started) line.send({ ...event, event_id: crypto.randomUUID() });
      } catch {
        // A channel that isn't open throws on send; the call then ends with a reason, and the
        // sender sees no exception.
        line.fail('unsendable');
      }
    },
  };
}
