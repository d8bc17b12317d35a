/*
 * Turns HTTP requests into calls of the routes over one set of records, and lets a trial step in
 * first. A request is read, noted and matched; then a trial may delay or replace the answer, and
 * otherwise the route runs and the records are saved. The result is written as JSON unless it is
 * undefined.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { QUORVEL_IDENTITY_URL_DEFAULT } from '../../src/shared/cloud-service.ts';
import { isRecord } from '../../src/shared/record.ts';
import { openRecords } from './records.ts';
import { type Answer, refuse } from './route.ts';
import { routes } from './routes/index.ts';
import { createTrials, type Trial } from './trials.ts';

export const API = new URL(QUORVEL_IDENTITY_URL_DEFAULT).pathname;

/**
 * A route's name becomes a pattern for the whole line: 'GET /me/invitations/:id' fits 'GET
 * /me/invitations/7' and gives id '7'. A parameter ends at the next slash.
 */
const table = Object.entries(routes).map(([name, route]) => ({
  name,
  route,
  pattern: new RegExp(`^${name.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`),
}));

/** Answers what the application and the engine ask the maker's host. */
export function createService(file?: string) {
  const { records, save } = openRecords(file);
  const trials = createTrials();
  /** Method and path of each request so far. */
  const heard: string[] = [];

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<Answer> {
    const { method, headers } = request;
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://service');
    const sent = await json(request).catch(() => undefined); // many requests have no body
    // Routes can read fields without a check, as a missing body, broken JSON or a list becomes an
    // empty object.
    const body = isRecord(sent) ? sent : {};
    if (pathname === '/trial') {
      if (method === 'POST') trials.add(sent as Trial);
      else trials.clear();
      return { body: {} };
    }

    const isApi = pathname.startsWith(`${API}/`);
    const line = `${method} ${isApi ? pathname.slice(API.length) : pathname}`;
    const found = pathname.startsWith('/quorvel/') ? table.find(({ pattern }) => pattern.test(line)) : undefined;
    heard.push(line);

    // Both names are offered, so a trial can aim at one address with its id or at the route as a
    // whole.
    const trial = trials.take(line, found?.name ?? line);
    if (trial?.delayMs) await wait(trial.delayMs);
    if (trial?.line === 'cut') response.destroy();
    // After 'cut' the connection is gone; after 'silent' it stays open, and nothing is written to
    // it.
    if (trial?.line) return undefined;
    if (trial?.status || trial?.body) return { status: trial.status, body: trial.body ?? {} };
    if (!found) return refuse(404, 'not-found');

    const params = { ...found.pattern.exec(line)?.groups };
    const bearer = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1] ?? '';
    const answered = await found.route({ records, body, params, query, headers, bearer, response });
    save();
    return answered;
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answered = await answer(request, response).catch((error) => refuse(500, String(error)));
    // A streamed reply has sent its headers already, and writing them twice would throw.
    if (!answered || response.headersSent) return;
    response.writeHead(answered.status ?? 200, { 'Content-Type': 'application/json' });
    response.end(JSON.stringify(answered.body));
  }

  return { records, trials, heard, serve };
}
