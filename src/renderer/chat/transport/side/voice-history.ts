import { DashboardRefusalError } from '../../../../shared/dashboard/socket.ts';
import type { VoiceHistoryWriter, VoiceRow } from '../../../voice/index.ts';
import type { Connection } from '../connection.ts';
import { isSameConversation, used } from '../conversation.ts';
import { ensureRuntimeSession } from '../session/runtime.ts';
import { assertRunOpen, type Tab } from '../tab.ts';
import { bindRealtimeHistory, confirms, type VoiceBatch } from './voice-writer.ts';

const unavailable = () => new Error('voice-history-unavailable');
const changed = () => new Error('voice-session-changed');

/**
 * A writer for what is said in a voice call. It never follows the tab to another conversation. `storedIn` names the
 * stored conversation of each row that an earlier writer of the call has written.
 */
export async function prepareVoiceHistory(
  tab: Tab,
  connection: Connection,
  expectedId?: string,
  storedIn = new Map<string, string>(),
): Promise<VoiceHistoryWriter> {
  if (!tab.options.enabled || tab.turns.preparing.length > 0) throw unavailable();
  assertRunOpen(tab);
  const { identity, session: before } = tab;
  // With a turn under way the call joins the session that it runs in.
  const joins = tab.turns.executing !== null;
  if (joins && (before.id === null || before.mustReopen || !connection.client?.connected)) throw unavailable();
  const client = await connection.ensure();
  const isSameClient = () => identity === tab.identity && client === connection.client && client.connected;
  const isExpected = () => expectedId === undefined || isSameConversation(tab.conversation, expectedId);
  if (!isSameClient() || !isExpected()) throw changed();

  const capabilities = await client.request('runtime.capabilities', {}).catch((error) => {
    // An older engine doesn't know the question.
    throw error instanceof DashboardRefusalError ? unavailable() : error;
  });
  if (!isSameClient() || capabilities.realtime_voice_history !== 1) throw unavailable();
  if (joins ? before !== tab.session : tab.turns.executing || tab.turns.preparing.length > 0) throw changed();
  if (!joins) await tab.inLine(() => ensureRuntimeSession(tab, client, ''));

  const { session } = tab;
  const { storedId } = tab.conversation;
  if (!isSameClient() || !isExpected() || session.id === null || storedId === null) throw changed();
  const isCurrent = () => isSameClient() && session === tab.session && isSameConversation(tab.conversation, storedId);

  async function append(batch: VoiceBatch): Promise<unknown> {
    const proof = await proveFirstWords(tab, connection, batch);
    if (!isCurrent()) throw changed();
    const reply = await client.request('session.append_voice_transcript', {
      ...batch,
      ...(proof && { desktop_submit_proof: proof }),
    });
    if (isCurrent() && confirms(reply, batch)) {
      session.firstPrompt = false;
      tab.setConversation(used(tab.conversation));
    }
    return reply;
  }

  const target = { session_id: session.id, storedId: () => tab.conversation.storedId ?? storedId };
  const write = bindRealtimeHistory(target, isCurrent, append, storedIn);
  return Object.assign(write, {
    supportsTurnAmendments: capabilities.owned_turn_redirect === 1,
    supportsPlaybackHistory: capabilities.voice_playback_history === 1,
    async retry(rows: readonly VoiceRow[]): Promise<void> {
      if (identity !== tab.identity || !isSameConversation(tab.conversation, storedId)) throw changed();
      if (isCurrent()) return write(rows);
      const { earlierIds } = tab.conversation;
      // The engine may have lost the last ones. It stores none twice, but knows only those under the present id.
      const kept = new Map([...storedIn].filter(([, id]) => earlierIds.includes(id)));
      return (await prepareVoiceHistory(tab, connection, storedId, kept))(rows);
    },
  });
}

/** A conversation that begins with the user's spoken words is the user's, as one that begins with a prompt is. */
async function proveFirstWords(
  { session, options }: Tab,
  { server }: Connection,
  batch: VoiceBatch,
): Promise<string | null> {
  const [first] = batch.messages;
  if (!session.firstPrompt || options.connectionMode !== 'local' || first?.role !== 'user') return null;
  return window.ostrelAPI.issueDesktopFirstSubmitProof({
    profile: options.profile || 'default',
    identity: server,
    runtimeSessionId: batch.session_id,
    storedSessionId: batch.stored_session_id,
    text: first.content,
  });
}
