/*
 * Turns the rows of a voice call into batches, hands them to `append`, and records a row in
 * `storedIn` once the reply confirms its batch. That shared map is what keeps a later call from
 * sending the same row again.
 */
import type { DashboardMethods, VoiceMessage } from '../../../../shared/dashboard/protocol.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import type { VoiceRow, WriteVoiceRows } from '../../../voice/index.ts';

const maxRowsPerAppend = 32;

export type VoiceBatch = DashboardMethods['session.append_voice_transcript']['params'];

/**
 * Writes a call's rows into one conversation: each once, in order, and counted only when the engine names it back.
 * `storedIn` tells under which id of the conversation.
 */
export function bindRealtimeHistory(
  { session_id, storedId }: { session_id: string; storedId(): string },
  isCurrent: () => boolean,
  append: (batch: VoiceBatch) => Promise<unknown>,
  storedIn: Map<string, string>,
): WriteVoiceRows {
  // The tail of the queue: each call starts when the one before has settled, so its filter already
  // sees the rows which that one recorded.
  let line: Promise<unknown> = Promise.resolve();

  async function write(rows: readonly VoiceRow[]): Promise<void> {
    if (!isCurrent()) throw new Error('voice-session-changed');
    // An interrupted row counts even with no text; a row with an error is left out.
    const due = rows.filter((row) => !storedIn.has(row.id) && !row.error && (row.content.trim() || row.interrupted));
    while (due.length > 0) {
      // Seventy due rows go as 32, 32 and 6. If the second batch fails, the first 32 stay
      // recorded, and a repeated call sends only the other 38.
      const messages = due.splice(0, maxRowsPerAppend).map(voiceMessage);
      const batch = { session_id, stored_session_id: storedId(), messages };
      const reply = await append(batch);
      if (!isCurrent() || !confirms(reply, batch)) throw new Error('voice-history-not-confirmed');
      for (const message of messages) storedIn.set(message.platform_message_id, batch.stored_session_id);
    }
  }

  return (rows) => {
    const written = line.then(() => write(rows));
    line = written.catch(() => {}); // Its own caller hears of the failure.
    return written;
  };
}

export function confirms(reply: unknown, { stored_session_id, messages }: VoiceBatch): boolean {
  const { accepted, stored_session_id: storedIn } = fieldsOf(reply);
  // Part of a batch is not enough: the ids must match in number and order.
  if (storedIn !== stored_session_id || !Array.isArray(accepted) || accepted.length !== messages.length) return false;
  return messages.every((message, index) => message.platform_message_id === accepted[index]);
}

function voiceMessage({ id, role, content, timestamp = Date.now(), interrupted }: VoiceRow): VoiceMessage {
  return {
    role: role === 'user' ? 'user' : 'assistant',
    content,
    timestamp: timestamp / 1000,
    platform_message_id: id,
    ...(interrupted && { interrupted }),
  };
}
