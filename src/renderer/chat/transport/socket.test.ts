/*
 * Checks how `DashboardSocket` settles its requests when the connection is lost, when time runs
 * out and when a request is held back before it leaves. A scripted engine, made anew for each
 * test, stands at the other end: tests replace its methods, cut the line with `drop`, or count the
 * requests that reached it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  DashboardConnectionClosedError,
  DashboardRequestNotSentError,
  DashboardRequestTimeoutError,
  DashboardSocket,
} from '../../../shared/dashboard/socket.ts';
import { type ScriptedEngine, scriptEngine } from './engine.fixture.ts';

let engine: ScriptedEngine;
const onClose = vi.fn();
const session = { session_id: 's' };

beforeEach(() => {
  engine = scriptEngine();
  onClose.mockClear();
});

// Global stubs and the fake clock would otherwise carry over into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

async function connect(): Promise<DashboardSocket> {
  const client = new DashboardSocket({ onClose });
  await client.connect('ws://127.0.0.1/');
  return client;
}

test('a lost connection ends what waits, and tells its owner; one that was replaced does not', async () => {
  // Never answers, so the request can end only through the connection.
  engine.methods['session.close'] = () => new Promise(() => {});
  const client = await connect();
  const first = client.request('session.close', session);
  const again = client.connect('ws://127.0.0.1/');
  await expect(first).rejects.toThrow(DashboardConnectionClosedError);
  await again;
  expect(onClose).not.toHaveBeenCalled();
  const second = client.request('session.close', session);
  engine.drop();
  await expect(second).rejects.toThrow(DashboardConnectionClosedError);
  expect(onClose).toHaveBeenCalledOnce();
});

test('a request whose time is over fails with its method; the late answer changes nothing', async () => {
  const client = await connect();
  vi.useFakeTimers();
  let answer = (_: object) => {};
  engine.methods['session.close'] = () => new Promise((resolve) => (answer = resolve));
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const late = expect(client.request('session.close', session)).rejects.toThrow(
    new DashboardRequestTimeoutError('session.close'),
  );
  await vi.advanceTimersByTimeAsync(30_000);
  await late;
  answer({});
  // The late answer must leave the socket usable: the next request still gets its own reply.
  expect(await client.request('session.interrupt', session)).toEqual({ status: 'interrupted' });
});

test('a picture, and what waits behind it, has as long as a slow line needs', async () => {
  const client = await connect();
  vi.useFakeTimers();
  const ends: string[] = [];
  for (const method of ['image.attach_bytes', 'session.interrupt'] as const) {
    engine.methods[method] = () => new Promise(() => {});
    // `160 << 10` is 163,840 characters, enough to stretch the limit from the 30 seconds of the
    // test above to 40.
    const params = { ...session, content_base64: 'A'.repeat(160 << 10), filename: 'a.png' };
    client.request(method, method === 'image.attach_bytes' ? params : session).catch(() => ends.push(method));
  }
  await vi.advanceTimersByTimeAsync(39_999);
  expect(ends).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  // The small request shares the longer limit, since it waits behind the picture; neither may end
  // a millisecond early.
  expect(ends).toEqual(['image.attach_bytes', 'session.interrupt']);
});

test('whoever must know learns whether the request left', async () => {
  const boundary = { beforeSend: vi.fn(), onSent: vi.fn() };
  const client = await connect();
  await client.request('session.interrupt', session, { boundary });
  expect(boundary.onSent).toHaveBeenCalledOnce();

  const kept = new Error('kept back');
  boundary.beforeSend.mockImplementationOnce(() => {
    throw kept;
  });
  await expect(client.request('session.interrupt', session, { boundary })).rejects.toBe(kept);
  client.close();
  await expect(client.request('session.interrupt', session, { boundary })).rejects.toThrow(
    DashboardRequestNotSentError,
  );
  // Still one call and one request, both from the first try: neither the held back request nor the
  // one after `close` was sent.
  expect(boundary.onSent).toHaveBeenCalledOnce();
  expect(engine.requests).toHaveLength(1);
});
