/*
 * Carries out a typed slash command in the session that `sideSession` gives for the tab.
 * `execSlash` opens that session and turns whatever is thrown into an error outcome, while
 * `executeSlash` picks the way: refuse, compress, or ask the engine. The engine's reply then leads
 * to another round for an alias, to a message handed back for the caller to send, or to text
 * passed to `sys`.
 */
import { DashboardRefusalError } from '../../../../shared/dashboard/socket.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import { t } from '../../../i18n/index.ts';
import { isContinuousChatBusy } from '../../failures/index.ts';
import type { Connection } from '../connection.ts';
import { type Payload, trimmedText } from '../payloads/text.ts';
import { releaseMissing } from '../session/runtime.ts';
import { unsentText } from '../submit/failure.ts';
import type { Tab } from '../tab.ts';
import type { SlashOutcome } from '../types.ts';
import { describeCompressResult, readCompressResult } from './compress.ts';
import { type SideSession, sideSession } from './session.ts';

const SESSION_COMPRESS_TIMEOUT_MS = 120_000;
const DEEPEST_ALIAS = 8;
/** The engine's own ways to pay its maker, which have nothing to do with this application's account. */
const VUSK_BILLING_COMMANDS = new Set(['billing', 'credits', 'subscription', 'topup', 'upgrade']);

interface SlashRun extends SideSession {
  tab: Tab;
  /** Takes what the command has to say. */
  sys(text: string): void;
}

/** Has the engine carry out a command. Never fails: what goes wrong is its outcome. */
export async function execSlash(
  tab: Tab,
  connection: Connection,
  command: string,
  sys: SlashRun['sys'],
): Promise<SlashOutcome> {
  try {
    return await executeSlash({ tab, sys, ...(await sideSession(tab, connection)) }, command);
  } catch (error) {
    releaseMissing(tab, error);
    return { kind: 'error', message: unsentText(error, tab.options.isOfOtherEngine?.()) };
  }
}

async function executeSlash(run: SlashRun, command: string, depth = 0): Promise<SlashOutcome> {
  const { client, sessionId: session_id } = run;
  // Leading slashes are dropped and the first word split off: `//compress the API` gives
  // `compress` and `the API`. The `s` flag lets the argument run over several lines. A lone `/`,
  // or a slash followed by a space, leaves the name empty.
  const [, name = '', arg = ''] = /^\/*(\S*)\s*(.*)$/s.exec(command.trim()) ?? [];
  if (name === '') return { kind: 'error', message: 'empty slash command' };
  // Aliases come back through here, so one that points to a refused name is refused as well.
  if (VUSK_BILLING_COMMANDS.has(name.toLowerCase())) return refusal('turns.commands.notOffered', name);
  if (name.toLowerCase() === 'compress') return compress(run, arg);
  // The typed command has depth 0, so eight aliases in a row are followed and the ninth ends here.
  // This also breaks an alias that leads back to itself.
  if (depth > DEEPEST_ALIAS) return { kind: 'error', message: `/${name}: alias chain too deep` };

  let reply: Payload;
  try {
    reply = fieldsOf(await client.request('slash.exec', { command: command.trim().replace(/^\/+/, ''), session_id }));
  } catch (error) {
    if (isContinuousChatBusy(error, false)) return refusal('turns.commands.busy', name);
    // Without a refusal the command may have run: asked another way, it would run twice.
    if (!(error instanceof DashboardRefusalError)) throw error;
    reply = fieldsOf(await client.request('command.dispatch', { name, arg, session_id }));
    // Only this fallback must name a type; a `slash.exec` reply without one is read for its output
    // below.
    if (typeof reply.type !== 'string') return { kind: 'error', message: 'invalid response: command.dispatch' };
  }

  const target = trimmedText(reply, 'target');
  const message = trimmedText(reply, 'message');
  // The user's argument goes behind the target's own words: target `foo bar` with argument `baz`
  // runs `foo bar baz`.
  if (reply.type === 'alias' && target) return executeSlash(run, `${target} ${arg}`, depth + 1);
  if (typeof reply.type === 'string' && message) {
    return { kind: 'send', message, ...((reply.source === 'skill' || reply.type === 'skill') && { source: 'skill' }) };
  }
  const warning = trimmedText(reply, 'warning');
  const output = trimmedText(reply, 'output') || t('turns.commands.noOutput', undefined, { name });
  run.sys(warning ? `${t('turns.commands.warning', undefined, { warning })}\n${output}` : output);
  return { kind: 'done' };
}

const refusal = (key: string, name: string): SlashOutcome => ({ kind: 'error', message: t(key, undefined, { name }) });

/** A model sums the conversation up, which is work like a turn's. */
async function compress({ tab, client, sessionId, sys }: SlashRun, focus: string): Promise<SlashOutcome> {
  // Taken before the `try` and given back in `finally`, so that a failed hook or request ends it
  // too.
  const done = tab.beginAside();
  try {
    await tab.options.onBeforeWorkSubmit?.();
    const params = { session_id: sessionId, ...(focus && { focus_topic: focus }) };
    const reply = await client.request('session.compress', params, { timeoutMs: SESSION_COMPRESS_TIMEOUT_MS });
    sys(describeCompressResult(readCompressResult(reply)));
    return { kind: 'done' };
  } catch (error) {
    return { kind: 'error', message: `/compress: ${unsentText(error)}` };
  } finally {
    done();
  }
}
