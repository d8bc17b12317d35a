/*
 * Sends a turn as one streaming POST and turns the events of the answer into callbacks. Events
 * without a name are chat completion chunks with text, reasoning and usage; named ones tell of the
 * session, tools, questions and errors. Answers to questions go out as further POSTs while the
 * stream stays open. One abort controller closes them all, but a new conversation is first given a
 * short time to get its name.
 */
import { once } from 'node:events';
import { type IncomingMessage, request as openHttp } from 'node:http';
import { request as openHttps } from 'node:https';
import { text as readText } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { chatToolEventFromPayload } from '../../../shared/chat/tool-event.ts';
import { isRecord, textOf } from '../../../shared/record.ts';
import { agentFor } from '../../network/index.ts';
import { field } from '../../processes/index.ts';
import { parseJson } from '../../shared-files/index.ts';
import { reachApi } from '../api.ts';
import { type ChatStreamCallbacks, NAMED_WITHIN_MS, type Turn, TurnFailure } from '../turn.ts';
import { buildUserContent } from '../user-content.ts';
import { countOf, questionOf } from './engine-events.ts';
import { serverEvents } from './server-events.ts';

/** A line that was cut without a word is noticed by TCP's own probes, which begin after this silence. */
const PROBE_AFTER_MS = 5000;

/**
 * Resolves with a 200 answer whose body is still unread; other statuses are thrown as a
 * TurnFailure.
 */
type Post = (path: string, body: object) => Promise<IncomingMessage>;

/** Carries a turn over the engine's API server, here or elsewhere. Closing the request is what stops the turn. */
export async function sendMessageViaApi(turn: Turn, callbacks: ChatStreamCallbacks): Promise<void> {
  const api = await reachApi(turn.profile);
  // From here to the abort listener nothing is awaited, so an abort can't fall between this look
  // and the listener.
  if (turn.signal.aborted) return;
  const closing = new AbortController();
  // Settled at once for a resumed conversation, otherwise by the first event that was handled.
  // Closing earlier could leave a new conversation that the engine has stored but the page can't
  // name.
  const named = Promise.withResolvers<void>();
  if (turn.resumeSessionId) named.resolve();
  async function close(): Promise<true> {
    // The time limit keeps a silent engine from holding up the stop.
    await Promise.race([named.promise, wait(NAMED_WITHIN_MS, undefined, { ref: false })]);
    closing.abort();
    return true;
  }
  turn.signal.addEventListener('abort', close);
  const post = poster(api.url, api.headers, closing.signal);
  callbacks.onHandle({ stopForClose: close });

  let answer: IncomingMessage | undefined;
  try {
    answer = await post('/v1/chat/completions', completionRequest(turn));
    for await (const { name, data } of serverEvents(answer.setEncoding('utf8'))) {
      if (data === '[DONE]') return;
      const record = parseJson(data);
      if (isRecord(record)) hear(name, record, callbacks, post);
      // After hear, so that a session event has reached its callback before a waiting close goes
      // on.
      named.resolve();
    }
    // A whole answer ends with [DONE]. A stream that simply stops was cut off, and must not pass
    // for a finished turn.
    throw new Error('socket hang up');
  } catch (error) {
    // Closing the request makes the stream fail too; that is the stop that was asked for, not an
    // error.
    if (turn.signal.aborted || closing.signal.aborted) return;
    if (error instanceof TurnFailure) throw error;
    const { code, message: said } = error as NodeJS.ErrnoException;
    // The page is shown the host that the user knows, where there is one, instead of the address
    // that the request really went to.
    const message = api.host ? said.replaceAll(new URL(api.url).host, api.host) : said;
    // "socket hang up" with the code ECONNRESET becomes "socket hang up (ECONNRESET)", while
    // "connect ECONNREFUSED …" already names its code and stays as it is.
    const reason = code && !message.includes(code) ? `${message} (${code})` : message;
    // Accepted is true once a 200 answer had come: the engine had then taken the turn, and parts
    // of it may have been shown. A connection that failed before leaves it false.
    throw Object.assign(new TurnFailure(`API request failed: ${reason}`), { accepted: answer !== undefined });
  }
}

function completionRequest({ message, profile, resumeSessionId, history, attachments, contextFolder, override }: Turn) {
  const earlier = history.map(({ role, content }) => ({ role: role === 'agent' ? 'assistant' : 'user', content }));
  return {
    stream: true,
    messages: [...earlier, { role: 'user', content: buildUserContent(message, attachments) }],
    ...(profile !== 'default' && { profile }),
    ...(resumeSessionId && { session_id: resumeSessionId }),
    ...(contextFolder && { cwd: contextFolder }),
    ...(override && {
      provider: override.provider,
      model: override.model,
      base_url: override.baseUrl,
      api_mode: override.apiMode,
    }),
  };
}

/** Not `fetch`, which gives up on a stream that is silent for some minutes, as one is while a question waits. */
function poster(base: string, authorization: Record<string, string>, signal: AbortSignal): Post {
  const open = base.startsWith('https:') ? openHttps : openHttp;
  const headers = { ...authorization, 'Content-Type': 'application/json' };
  return async (path, body) => {
    // An answer to a question can come after the turn was closed, and must not open a new request
    // then.
    signal.throwIfAborted();
    // A connection of its own: one kept from before may lead to a gateway that has ended.
    const url = new URL(base + path);
    const request = open(url, { method: 'POST', headers, signal, agent: agentFor(url) });
    request.setSocketKeepAlive(true, PROBE_AFTER_MS);
    request.end(JSON.stringify(body));
    // Rejects when the request fails before any answer, which is how a refused connection reaches
    // the catch above.
    const [answer] = (await once(request, 'response')) as [IncomingMessage];
    // The listener of once is gone by now, and an error event that nobody listens to would end the
    // process.
    request.on('error', () => {}); // from here on the answer tells of it
    if (answer.statusCode === 200) return answer;
    const said = await readText(answer);
    throw new TurnFailure(`API error ${answer.statusCode}: ${errorText(parseJson(said)) || said.slice(0, 200)}`);
  };
}

/**
 * The first text that isn't empty wins, from the most specific place to the least: error.message,
 * then error itself, message and detail.
 */
const errorText = (record: unknown) =>
  [field(field(record, 'error'), 'message'), ...['error', 'message', 'detail'].map((name) => field(record, name))]
    .map(textOf)
    .find(Boolean);

function hear(name: string, record: Record<string, unknown>, callbacks: ChatStreamCallbacks, post: Post): void {
  // Thrown out of the loop that reads the stream, so the turn ends with the engine's own words.
  if (name === 'error' || (!name && record.error)) {
    throw new TurnFailure(errorText(record) || 'The engine reported an error');
  }
  if (name === 'session') callbacks.onSessionStarted(textOf(record.session_id));
  if (name === 'tool') callbacks.onToolEvent(chatToolEventFromPayload(record));
  if (name === 'question') {
    const question = questionOf(record);
    // The reply is read to its end, so that its connection doesn't stay open with an unread body.
    callbacks.onClarify(question, (answer) =>
      post('/v1/runtime/answer', { request_id: question.requestId, answer }).then(readText),
    );
  }
  // What follows is for completion chunks only. Named events that aren't known here are passed
  // over.
  if (name) return;

  const delta = field(field(record.choices, '0'), 'delta');
  const [reasoning, content] = [textOf(field(delta, 'reasoning_content')), textOf(field(delta, 'content'))];
  if (reasoning) callbacks.onReasoningChunk(reasoning);
  if (content) callbacks.onChunk(content);
  const { usage } = record;
  // Chunks without usage are passed over, so that they don't report zeros over real counts.
  if (!usage) return;
  const [promptTokens, completionTokens] = [countOf(usage, 'prompt_tokens'), countOf(usage, 'completion_tokens')];
  callbacks.onUsage({ promptTokens, completionTokens, totalTokens: countOf(usage, 'total_tokens') });
}
