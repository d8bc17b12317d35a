import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { explainRemoteErrorsIn } from './failure.ts';
import type { RemoteRequestConfig } from './http/address.ts';

export const KEY = 'the-key';

export interface Asked {
  method: string;
  url: URL;
  body: Record<string, unknown>;
  request: IncomingMessage;
}

/** What it returns is the reply, as JSON; when it returns nothing it answers by itself, or never. */
export type Answer = (asked: Asked, response: ServerResponse) => unknown;

export const reply =
  (status: number, body: unknown): Answer =>
  (_, response) =>
    void response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));

/** An engine that says what the test wants, for as long as the test runs. */
export async function scriptedEngine(answer: Answer, more: Partial<RemoteRequestConfig> = {}) {
  explainRemoteErrorsIn(() => 'en');
  const asked: Asked[] = [];
  const server = createServer(async (request, response) => {
    const body = JSON.parse((await text(request)) || '{}');
    const question = { method: request.method ?? '', url: new URL(request.url ?? '', 'http://far'), body, request };
    asked.push(question);
    const value = await answer(question, response);
    if (value !== undefined) response.end(JSON.stringify(value));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  const remoteUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { server, asked, config: { remoteUrl, apiKey: KEY, profile: 'default', ...more } };
}
