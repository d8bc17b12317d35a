/**
 * Stands in for the live voice service. By itself, `node peers/speech/server.ts` takes whatever is said for a wish to see
 * the files, and says the result; start the online build with the `QUORVEL_OPENAI_URL` that it prints.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { chromium } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { findBrowser } from '../../src/platform/browser/find.ts';
import { answerCall, type Call, type Sent } from './call.ts';

/** With the last two, pages find each other on a machine without a network. */
const FLAGS = [
  '--autoplay-policy=no-user-gesture-required',
  '--disable-features=WebRtcHideLocalIpsWithMdns',
  '--allow-loopback-in-peer-connection',
];

const FAR_END = 'http://localhost/far-end';

const hasKey = ({ headers }: IncomingMessage) => /^Bearer sk-\S+$/.test(headers.authorization ?? '');

export async function startSpeechService(onCall?: (call: Call) => void) {
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: FLAGS });
  const calls: Call[] = [];
  /** What the guard's judge answers, in order; then "ALLOW". */
  const verdicts: string[] = [];
  const reviews: Sent[] = [];

  async function take(protocol: Call['protocol'], session: Sent, offer: string): Promise<Call> {
    // A browser tells its addresses only to a page that may use the microphone.
    const page = await browser.newPage({ permissions: ['microphone'] });
    await page.route(FAR_END, (route) => route.fulfill({ contentType: 'text/html', body: '' }));
    await page.goto(FAR_END);
    const call = await answerCall(page, protocol, session, offer);
    calls.push(call);
    onCall?.(call);
    return call;
  }

  const routes: Record<string, (body: Response) => Promise<object | string>> = {
    async '/v1/live/sessions'(body) {
      const { session, transport }: Sent = await body.json();
      const { id, answer } = await take('live', session, transport.sdp);
      return { session: { id, delegation: { type: 'responses' } }, transport: { sdp: answer } };
    },
    async '/v1/chat/completions'(body) {
      reviews.push(await body.json());
      return { choices: [{ message: { content: verdicts.shift() ?? 'ALLOW' } }] };
    },
    async '/v1/realtime/calls'(body) {
      const form = await body.formData();
      return (await take('realtime', JSON.parse(String(form.get('session'))), String(form.get('sdp')))).answer;
    },
  };

  const server = createServer(async (request, response) => {
    const route = request.method === 'POST' && routes[request.url ?? ''];
    if (!route || !hasKey(request)) return response.writeHead(route ? 401 : 404).end();
    try {
      const answer = await route(
        new Response(await buffer(request), { headers: { 'Content-Type': request.headers['content-type'] ?? '' } }),
      );
      return response.end(typeof answer === 'string' ? answer : JSON.stringify(answer));
    } catch (error) {
      return response.writeHead(400).end(String(error));
    }
  });
  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    const call = calls.find(({ id }) => request.url === `/v1/live/sessions/${id}/attach`);
    if (call && hasKey(request)) sockets.handleUpgrade(request, socket, head, call.attach);
    else socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');

  /** Cuts every call without a word. */
  async function dropCalls(): Promise<void> {
    for (const socket of sockets.clients) socket.terminate();
    await Promise.all(browser.contexts().map((context) => context.close()));
  }

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    calls,
    verdicts,
    reviews,
    dropCalls,
    async close(): Promise<void> {
      await dropCalls();
      server.close().closeAllConnections();
      await browser.close();
    },
  };
}

if (import.meta.main) {
  const { url } = await startSpeechService((call) => {
    call.happenings.on('heard', async () => {
      await call.transcribe('Which files are there?');
      await (call.protocol === 'live' ? call.delegate('List the files. !tool') : call.say('I have no files.'));
    });
    call.happenings.on('result', ({ message }) => void call.say(message));
  });
  console.log(`QUORVEL_OPENAI_URL=${url}`);
}
