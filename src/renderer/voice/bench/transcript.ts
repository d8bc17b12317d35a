/** The rows of a plain realtime call, whose service names each utterance and each response. */
import { textOf } from '../../../shared/record.ts';
import type { BubbleMessage } from '../../conversation/index.ts';
import type { CallEvent } from '../live/peer/protocol.ts';
import { type SpokenRows, voiceRow } from '../live/transcript/rows.ts';
import { say } from '../words.ts';

/**
 * One utterance or one response, from its first event on. Once `ready` is set, `write` leaves the
 * row as it is.
 */
interface Slot {
  row: BubbleMessage;
  /** Its text no longer changes. */
  ready?: boolean;
  finalText?: string;
  played?: boolean;
}

const USER_EVENT =
  /^(?:input_audio_buffer\.(?:committed|speech_started)|conversation\.item\.input_audio_transcription\.\w+)$/;
const AGENT_EVENT = /^(?:output_audio_buffer|response\.output_audio_transcript)\.\w+$/;

/** Each operation answers the rows that have something to show, in the order in which they began. */
export function createRealtimeChatTranscript() {
  // A `Map` keeps the order of first insertion, and setting an existing key again doesn't move it.
  // The order of the rows rests on that.
  const slots = new Map<string, Slot>();

  // Even an event without text, such as `speech_started`, creates the slot. The utterance thereby
  // holds its place ahead of a reply that begins before its transcription arrives.
  function slotOf(role: BubbleMessage['role'], name: string): Slot {
    const id = `voice-${role}-${name}`;
    const slot = slots.get(id) ?? { row: voiceRow(id, role, Date.now()) };
    slots.set(id, slot);
    return slot;
  }

  // Replaces the row instead of changing it, so rows handed out earlier stay as they were.
  function write(slot: Slot, change: Partial<BubbleMessage>, ready = false): void {
    if (!slot.ready) Object.assign(slot, { row: { ...slot.row, ...change }, ready });
  }

  function user(slot: Slot, { type, delta, transcript }: CallEvent): void {
    if (type.endsWith('.delta')) write(slot, { content: slot.row.content + textOf(delta) });
    if (type.endsWith('.completed')) write(slot, { content: textOf(transcript).trim() }, true);
    if (type.endsWith('.failed'))
      write(slot, { content: textOf(transcript).trim(), error: say('bench.untranscribed') }, true);
  }

  // The final text and the end of playback may come in either order, and the row is closed once
  // both are there. Deltas "Hel" and "lo" show "Hello"; a done event with "Hello." is only stored,
  // and the stopped event then writes it.
  function agent(slot: Slot, { type, delta, transcript }: CallEvent): void {
    // Cleared before it was played out: the text so far is kept and closed, so a later done event
    // can't bring in the full reply.
    if (type.endsWith('.cleared') && !slot.played)
      write(slot, { content: slot.row.content.trimEnd(), interrupted: true }, true);
    if (type.endsWith('.stopped')) slot.played = true;
    if (type.endsWith('.delta') && slot.finalText === undefined)
      write(slot, { content: slot.row.content + textOf(delta) });
    if (type.endsWith('.done') && typeof transcript === 'string') slot.finalText = transcript;
    if (slot.played && slot.finalText !== undefined) write(slot, { content: slot.finalText }, true);
  }

  const preview = (): SpokenRows =>
    [...slots.values()]
      .map(({ row }) => row)
      .filter(({ content, error, interrupted }) => content || error || interrupted);

  return {
    accept(event: CallEvent): SpokenRows {
      const { type, item_id, response_id } = event;
      if (USER_EVENT.test(type) && typeof item_id === 'string') user(slotOf('user', item_id), event);
      if (AGENT_EVENT.test(type) && typeof response_id === 'string') agent(slotOf('agent', response_id), event);
      return preview();
    },
    // Closes what is still open when the call ends. A user's row loses its partial text and shows
    // the error instead; an agent's takes the final text if it came, or else its deltas.
    finish(): SpokenRows {
      for (const slot of slots.values()) {
        const unheard = { content: '', error: say('bench.untranscribed') };
        write(slot, slot.row.role === 'user' ? unheard : { content: slot.finalText ?? slot.row.content }, true);
      }
      return preview();
    },
  };
}
