import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { WebSocket } from 'ws';
import { LIVE_RATE } from '../../src/shared/voice/live.ts';
import { AMEND_TOOL, SUBMIT_TOOL } from '../../src/shared/voice/tools.ts';
import { toPcm } from '../../src/shared/voice/wav.ts';
import { spoken } from './recordings.ts';

// biome-ignore lint/suspicious/noExplicitAny: whatever the caller sent; a test says what it expects.
export type Sent = any;

const EAR = readFileSync(join(import.meta.dirname, 'ear.js'), 'utf8');
const FRAME_MS = 200;
const SAMPLES_PER_MS = LIVE_RATE / 1000;
const USAGE = {
  input_tokens: 120,
  output_tokens: 30,
  input_tokens_details: { cached_tokens: 20 },
  output_tokens_details: { reasoning_tokens: 0 },
};

export type Call = Awaited<ReturnType<typeof answerCall>>;

/** One call as the service holds it. It understands no speech: whoever drives it says what was said. */
export async function answerCall(page: Page, protocol: 'live' | 'realtime', session: Sent, offer: string) {
  const id = `live_${randomUUID()}`;
  const happenings = new EventEmitter<{ heard: [milliseconds: number]; result: [result: Sent] }>();
  /** What came over the data channel, the tool results among it, and how long each utterance was. */
  const [received, results, heard]: [Sent[], Sent[], number[]] = [[], [], []];
  let socket: WebSocket | undefined;
  let began = performance.now();
  let closed = false;

  const now = () => Math.round(performance.now() - began);
  const inPage = (name: string, value: unknown) => page.evaluate<string>(`farEnd.${name}(${JSON.stringify(value)})`);
  const send = (event: object) => inPage('send', { event_id: randomUUID(), ...event }).catch(() => {}); // the caller has left
  const repeat = (event: object) => socket?.send(JSON.stringify(event));
  function tellBoth(event: object) {
    repeat(event);
    return send(event);
  }

  function receive(event: Sent): void {
    received.push(event);
    if (event.type === 'session.close') void close('close_requested');
    if (event.type === 'conversation.item.create') void send({ type: 'conversation.item.done', item: event.item });
    if (event.type === 'session.update') void send({ type: 'session.updated', session: event.session });
    if (event.item?.type !== 'function_call_output') return;
    results.push(JSON.parse(event.item.output));
    happenings.emit('result', results.at(-1));
  }

  async function close(reason: string): Promise<void> {
    if (closed) return;
    closed = true;
    await tellBoth({ type: 'session.closed', reason, usage: { seconds: now() / 1000 } });
    await page.close();
  }

  /** Answers the delegation's id. */
  async function callTool(name: string, given: object): Promise<string> {
    const [delegation, response] = [`dlg_${randomUUID()}`, `resp_${randomUUID()}`];
    const item = {
      type: 'function_call',
      name,
      status: 'completed',
      call_id: `call_${randomUUID()}`,
      arguments: JSON.stringify(given),
    };
    await tellBoth({
      type: 'session.delegation.created',
      delegation: { id: delegation, target: 'responses', response_id: response },
    });
    for (const event of [
      { type: 'response.created', response: { id: response } },
      { type: 'response.output_item.done', response_id: response, item },
      {
        type: 'response.completed',
        response: { id: response, model: session.delegation.responses.model, usage: USAGE },
      },
    ])
      await tellBoth({ type: 'response.event', delegation_id: delegation, event });
    repeat({ type: 'session.usage.updated', usage: { seconds: now() / 1000 } });
    return delegation;
  }

  async function say(text: string): Promise<void> {
    const pcm = toPcm(spoken(text));
    const base64 = (from: number, to: number) =>
      Buffer.from(pcm.buffer, from * SAMPLES_PER_MS * 2, (to - from) * SAMPLES_PER_MS * 2).toString('base64');
    const [start, length, response_id] = [now(), Math.floor(pcm.length / SAMPLES_PER_MS), `resp_${randomUUID()}`];
    await inPage('play', base64(0, length));
    if (protocol === 'realtime') {
      await send({ type: 'output_audio_buffer.started', response_id });
      await send({ type: 'response.output_audio_transcript.done', response_id, transcript: text });
      setTimeout(send, length, { type: 'output_audio_buffer.stopped', response_id });
      return;
    }
    for (let from = 0; from < length; from += FRAME_MS) {
      const to = Math.min(length, from + FRAME_MS);
      setTimeout(repeat, Math.max(0, from - 2 * FRAME_MS), {
        type: 'session.output_audio.delta',
        start_ms: start + from,
        end_ms: start + to,
        delta: base64(from, to),
      });
    }
    const words = text.match(/\p{Script=Han}|\S+\s*/gu) ?? [];
    const timeOf = (word: number) => start + Math.round((length * word) / words.length);
    for (const [index, delta] of words.entries())
      await send({
        type: 'session.output_transcript.delta',
        response_id,
        delta,
        start_ms: timeOf(index),
        end_ms: timeOf(index + 1),
      });
  }

  await page.exposeFunction('report', (kind: string, value: Sent) => {
    if (kind === 'event') receive(value);
    if (kind === 'heard') happenings.emit('heard', heard[heard.push(value) - 1] ?? 0);
    if (kind !== 'open') return;
    began = performance.now();
    void send({ type: protocol === 'live' ? 'session.started' : 'session.created' });
  });
  await page.addScriptTag({ path: join(import.meta.dirname, 'far-end.js') });

  return {
    id,
    protocol,
    session,
    answer: await inPage('answer', { sdp: offer, ear: EAR }),
    happenings,
    received,
    results,
    heard,
    attach(output: WebSocket): void {
      socket = output.on(
        'message',
        (data) => JSON.parse(String(data)).type === 'session.close' && close('close_requested'),
      );
    },
    /** Writes down what the caller has just said. */
    transcribe: (text: string) =>
      protocol === 'live'
        ? send({
            type: 'session.input_transcript.delta',
            delta: text,
            start_ms: Math.max(0, now() - 200),
            end_ms: now(),
          })
        : send({
            type: 'conversation.item.input_audio_transcription.completed',
            item_id: randomUUID(),
            transcript: text,
          }),
    say,
    delegate: (request: string) => callTool(SUBMIT_TOOL, { request }),
    amend: (original: string, request: string) => callTool(AMEND_TOOL, { original_delegation_id: original, request }),
    close,
  };
}
