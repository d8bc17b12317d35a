/**
 * A model server without a model: speaks the OpenAI-compatible protocol and answers with a few fixed sentences.
 *
 *     node peers/model/server.ts [--port 24099]        it ends when its standard input ends
 *
 * The model's name chooses how it behaves: "practice" answers, "practice-slow" takes its time, "practice-refuses"
 * answers 402, "practice-breaks" hangs up in the middle, "practice-locked" answers 401 to all but the key "practice-key",
 * "practice-echo" says what was asked.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';

/**
 * Only the list for `/v1/models`. Requests aren't checked against it: behaviour follows from the
 * ending of the name, so "other-slow" would be slow too.
 */
const MODELS = ['practice', 'practice-slow', 'practice-refuses', 'practice-breaks', 'practice-locked', 'practice-echo'];

type Part = { type: string; text?: string };
export type Question = { model: string; stream?: boolean; messages: { role: string; content: string | Part[] }[] };

/**
 * Importing this opens no port; whoever imports it calls `listen`.
 */
export const practiceModel = createServer((request, response) => {
  // Whoever asked may be gone, or have asked nonsense; the others still want their answers.
  respond(request, response).catch(() => response.destroy());
});

async function respond(request: IncomingMessage, response: ServerResponse) {
  if (request.url === '/v1/models')
    return reply(response, 200, {
      object: 'list',
      data: MODELS.map((id) => ({ id, object: 'model', context_length: 32_768 })),
    });
  // Compares the whole URL, so an address with a query string is unknown as well.
  if (request.url !== '/v1/chat/completions') return fail(response, 404, `No such address: ${request.url}`);
  // The model's name is in the body, so even the refusals below have to wait until it has been
  // read.
  const question = await read(request);
  if (!question) return fail(response, 400, 'The body is no chat request.');
  if (question.model.endsWith('refuses')) return fail(response, 402, 'insufficient_balance');
  if (question.model.endsWith('locked') && request.headers.authorization !== 'Bearer practice-key')
    return fail(response, 401, 'Incorrect API key provided.');
  await answer(question, response);
}

export async function answer({ model, messages, stream }: Question, response: ServerResponse) {
  const text = compose(model, messages);
  // Counts the text of all messages, though the answer itself uses only the last one from the
  // user.
  const usage = tokens(messages.map(({ content }) => textOf(content)).join(' '), text);
  const about = { id: 'practice-1', model, created: Math.floor(Date.now() / 1000) };
  if (!stream) {
    const choices = [{ index: 0, message: { role: 'assistant', content: text }, finish_reason: 'stop' }];
    return reply(response, 200, { ...about, object: 'chat.completion', choices, usage });
  }
  // The status goes out before the first word, so a model that "breaks" fails in the middle of a
  // reply that began with 200.
  response.writeHead(200, { 'Content-Type': 'text/event-stream' });
  // The empty line after the data ends an event; without it the client would go on waiting for the
  // rest.
  const send = (choices: unknown[], more = {}) =>
    response.write(`data: ${JSON.stringify({ ...about, object: 'chat.completion.chunk', choices, ...more })}\n\n`);
  // Each piece keeps the white space before its word, so the pieces joined give the text again: "a
  // b\nc" becomes "a", " b" and "\nc". An empty text, as from an echo of nothing, has no match and
  // goes straight to the closing events.
  const words = text.match(/\s*\S+/g) ?? [];
  for (const [index, content] of words.entries()) {
    if (response.destroyed) return; // nobody listens any more
    // Words 0 to 4 have been sent by now. The connection closes without a finish reason or
    // `[DONE]`, by which a client can tell a broken answer from a complete one.
    if (model.endsWith('breaks') && index === 5) return response.destroy();
    send([{ index: 0, delta: { content }, finish_reason: null }]);
    await wait(model.endsWith('slow') ? 500 : 10);
  }
  send([{ index: 0, delta: {}, finish_reason: 'stop' }]);
  // The usage comes in an event of its own with no choices, after the finish reason and before
  // `[DONE]`, so clients mustn't expect a first choice in every event.
  send([], { usage });
  response.end('data: [DONE]\n\n');
}

function compose(model: string, messages: Question['messages']): string {
  // Skips system and assistant messages that come later. Without any user message the text is
  // empty.
  const last = textOf(messages.findLast(({ role }) => role === 'user')?.content ?? '').trim();
  if (model.endsWith('echo')) return last;
  // The quotation mark is repeated after each line break, so "a\nb" becomes "> a\n> b" and stays
  // one quotation.
  return [
    `This is **${model}**, the practice model that comes with Quorvel's source. You wrote:`,
    `> ${last.replaceAll('\n', '\n> ')}`,
    'For real answers, set up a model of your own on the page Providers (提供商), then start a new chat, or choose it below the text field.',
    '想要真正的回答，请在“提供商”（Providers）页面设置自己的模型，然后新建聊天，或在输入框下方选择它。',
  ].join('\n\n');
}

function textOf(content: string | Part[]): string {
  // A part without text is shown by its type, for example "[image_url]".
  return typeof content === 'string' ? content : content.map((part) => part.text ?? `[${part.type}]`).join('\n');
}

function tokens(asked: string, answered: string) {
  // A rough estimate of four characters to a token, rounded up: 10 characters count as 3, none as
  // 0.
  const count = (text: string) => Math.ceil(text.length / 4);
  const [prompt_tokens, completion_tokens] = [count(asked), count(answered)];
  return { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens };
}

async function read(request: IncomingMessage): Promise<Question | null> {
  const chunks: Buffer[] = [];
  // Collects the whole body before decoding, because a character of several bytes may be split
  // between two chunks. If the client leaves meanwhile, the error isn't caught here but rejects
  // `respond`, whose caller destroys the response.
  for await (const chunk of request) chunks.push(chunk);
  try {
    const question = JSON.parse(Buffer.concat(chunks).toString());
    // Looks only at the outer shape; the entries of `messages` go unchecked. A body of `null`
    // throws on `.model` and so also ends as null.
    return typeof question.model === 'string' && Array.isArray(question.messages) ? question : null;
  } catch {
    return null; // no JSON
  }
}

function reply(response: ServerResponse, status: number, body: unknown) {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
}

const fail = (response: ServerResponse, status: number, message: string) =>
  reply(response, status, { error: { message } });

if (import.meta.main) {
  const { port } = parseArgs({ options: { port: { type: 'string', default: '24099' } } }).values;
  practiceModel.on('error', (error) => {
    console.error(`The practice model doesn't run: ${error.message}`);
    process.exit(1);
  });
  practiceModel.listen(Number(port), '127.0.0.1', () => {
    // Asks the server for its port, because with `--port 0` the system picks one.
    const address = practiceModel.address();
    console.log(`http://127.0.0.1:${typeof address === 'object' && address?.port}/v1`);
  });
  // Without `resume` nobody would read the input, and its end would never be noticed. This ties
  // the server's life to the process that holds the other end of the pipe.
  process.stdin.resume().on('end', () => process.exit());
}
