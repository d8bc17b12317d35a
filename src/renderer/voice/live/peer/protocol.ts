import type { OfferReply } from '../../../../shared/voice/live.ts';

/** What crosses the data channel of a call. */
export type CallEvent = { type: string } & Record<string, unknown>;

/** What the peer offers to the protocol that it speaks. */
export interface Line {
  send(event: CallEvent): void;
  /** Ends the call with a text of the catalog's `voice.call`. */
  fail(reason: string): void;
  close(): void;
  /** The service has confirmed the set-up. */
  confirm(): void;
  connectMic(): Promise<void>;
}

/** Where the live service and the plain realtime one differ. */
export interface Protocol {
  /** The service takes no candidates after the offer. */
  gathersFirst: boolean;
  /** The microphone joins only once the service has confirmed the set-up. */
  withholdsMicrophone: boolean;
  /** Why the call fails when no confirmation comes; absent when none is awaited. */
  unconfirmed?: 'timedOut' | 'benchUnconfirmed';
  /** A lost connection gets some seconds to come back. */
  isPatient(): boolean;
  opened?(): void;
  channelClosed?(): void;
  receive(event: CallEvent): void;
}

export interface LivePeerOptions {
  getInput(): Promise<MediaStream>;
  exchange(offer: string): Promise<OfferReply>;
  onStream(stream: MediaStream): void;
  /** The peer is closed by then. */
  onFailure(text: string): void;
}
