/**
 * The chat in the real window: from Enter to the first painted word, against a bare client of the same engine, and
 * how smooth a long conversation stays while a fast model answers.
 */
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { createEngineStore } from '../../src/main/history/engine-store.fixture.ts';
import { createUser } from '../../tests/application.ts';
import { buildApplication } from '../build.ts';
import { installEngine } from '../engine-payload.ts';
import { byTurns, type Measured, report } from './measured.ts';
import { screen } from './screen.ts';

const RUNS = 15;
const WORDS_A_SECOND = 2000;
const STREAM_MS = 5000;
const ROWS = 3000;
const LONG = 'A long conversation';

async function measureChat(): Promise<Measured[]> {
  const [user, model] = await Promise.all([createUser(), startModel(), buildApplication('offline')]);
  try {
    await installEngine(user.home);
    writeFileSync(join(user.home, 'config.yaml'), `model: {provider: custom, default: fast, base_url: ${model.url}}\n`);
    fill(user.home);
    const { page } = await user.start(screen.env);
    const measured = [
      await measureFirstWord(page),
      ...(await measureStreaming(page)),
      ...(await measureScrolling(page)),
    ];
    return measured;
  } finally {
    model.close();
    await user.remove();
  }
}

async function measureFirstWord(page: Page): Promise<Measured> {
  await page.getByRole('textbox').waitFor();
  await page.evaluate(watch);
  await ask(page, 'short'); // the first message also starts the engine
  await page.evaluate(connectBareClient);
  const figures = await byTurns(
    RUNS,
    () => ask(page, 'short'),
    () => askBare(page, 'short'),
  );
  return { what: 'Enter to the first painted word (a bare WebSocket)', ...figures, aim: { more: 17 } };
}

async function ask(page: Page, text: string): Promise<number> {
  await page.getByRole('textbox').fill(text);
  const time = await pressEnter(
    page,
    page.evaluate(() => globalThis.firstWord()),
  );
  await page.getByRole('button', { name: '停止' }).waitFor({ state: 'detached' });
  return time;
}

async function askBare(page: Page, text: string): Promise<number> {
  return pressEnter(
    page,
    page.evaluate((text) => globalThis.answerBare(text), text),
  );
}

async function pressEnter(page: Page, answered: Promise<number>): Promise<number> {
  await page.evaluate(() => {}); // a key can overtake the call that is to wait for it
  await page.keyboard.press('Enter');
  return answered;
}

/** Against the same conversation at rest, which tells what the machine itself does to the frames. */
async function measureStreaming(page: Page): Promise<Measured[]> {
  await page.getByText(LONG).first().click();
  await page.getByText('Question 999').waitFor();
  await wait(1000);
  const rest = await page.evaluate((ms) => globalThis.watchFrames(ms), STREAM_MS);
  await page.getByRole('textbox').fill('long');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '停止' }).waitFor();
  const flood = await page.evaluate((ms) => globalThis.watchFrames(ms), STREAM_MS);
  await page.getByRole('button', { name: '停止' }).click();
  const expected = (WORDS_A_SECOND * STREAM_MS) / 1000;
  if (flood.words < expected * 0.8) throw new Error(`Only ${flood.words} of ${expected} words were drawn`);
  const what = `at ${WORDS_A_SECOND} words a second (at rest)`;
  return [
    { what: `longest task ${what}`, ours: flood.longest, floor: rest.longest, aim: { atMost: 50 } },
    { what: `dropped frames ${what}`, ours: flood.dropped, floor: rest.dropped, unit: 'frames' },
  ];
}

/** Up through the long conversation, against a page that shows the same text plainly and holds nothing else. */
async function measureScrolling(page: Page): Promise<Measured[]> {
  const browser = await page.context().newCDPSession(page);
  async function scrollUp(selector: string) {
    await page.evaluate(watch);
    const frames = await page.locator(selector).evaluate(async (scroller, ms) => {
      scroller.scrollTop = scroller.scrollHeight;
      const wheel = setInterval(() => scroller.scrollBy(0, -100), 16);
      return globalThis.watchFrames(ms).finally(() => clearInterval(wheel));
    }, STREAM_MS);
    await browser.send('HeapProfiler.collectGarbage');
    const { usedSize, embedderHeapUsedSize } = await browser.send('Runtime.getHeapUsage');
    const elements = await page.locator(`${selector} *`).count();
    return { ...frames, elements, megabytes: (usedSize + embedderHeapUsedSize) / 2 ** 20 };
  }
  const ours = await scrollUp('.chat-pane > :not([inert]) .transcript');

  const items = await page.evaluate(() => ostrelAPI.getSessionMessages('long'));
  const paragraphs = items.map((item) => `<p style="white-space: pre-wrap">${'content' in item ? item.content : ''}`);
  const body = `<main style="height: 95vh; overflow: auto">${paragraphs.join('')}</main>`;
  await browser.send('Page.navigate', { url: `data:text/html,${encodeURIComponent(body)}` });
  await page.locator('main > p').last().waitFor();
  const plain = await scrollUp('main');
  const what = `scrolling through ${ROWS} rows (plain text)`;
  return [
    { what: `longest task ${what}`, ours: ours.longest, floor: plain.longest, aim: { atMost: 50 } },
    { what: `dropped frames ${what}`, ours: ours.dropped, floor: plain.dropped, unit: 'frames' },
    { what: `elements after ${what}`, ours: ours.elements, floor: plain.elements, unit: 'elements' },
    { what: `the page's memory after ${what}`, ours: ours.megabytes, floor: plain.megabytes, unit: 'MB' },
  ];
}

// From here on in the page

declare global {
  /** Resolves when what has just changed is on the screen. */
  var painted: () => Promise<unknown>;
  /** Resolves when the next answer's first word is painted, with the time since Enter. */
  var firstWord: () => Promise<number>;
  /** The same of the bare client, which asks at the next press of a key. */
  var answerBare: (text: string) => Promise<number>;
  /** Milliseconds of the longest task that held the page up, frames that it missed, and words that were added. */
  var watchFrames: (ms: number) => Promise<{ longest: number; dropped: number; words: number }>;
}

function watch() {
  // What changes while a frame is drawn is painted with it, all else with the next one.
  let drawing = false;
  const afterPaint = (then: (value?: unknown) => void) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => then();
    port2.postMessage(null);
  };
  const onFrame = () => {
    drawing = true;
    afterPaint(() => (drawing = false));
    requestAnimationFrame(onFrame);
  };
  requestAnimationFrame(onFrame);
  globalThis.painted = () =>
    new Promise((then) => (drawing ? afterPaint(then) : requestAnimationFrame(() => afterPaint(then))));
  let pressed = 0;
  document.addEventListener('keydown', () => (pressed = performance.now()), true);
  const answers = () =>
    [...document.querySelectorAll('article.agent')].filter((it) => it.textContent?.includes('word'));
  globalThis.firstWord = () =>
    new Promise((resolve) => {
      const before = answers().length;
      const observer = new MutationObserver(() => {
        if (answers().length === before) return;
        observer.disconnect();
        void painted().then(() => resolve(performance.now() - pressed));
      });
      observer.observe(document.body, { childList: true, subtree: true, characterData: true });
    });
  const wordsDrawn = () => answers().at(-1)?.textContent?.split(' ').length ?? 0;
  globalThis.watchFrames = async (ms) => {
    let longest = 0;
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    });
    observer.observe({ entryTypes: ['longtask'] });
    const before = wordsDrawn();
    let dropped = 0;
    const end = performance.now() + ms;
    for (let last = await nextFrame(), now = last; now < end; last = now) {
      now = await nextFrame();
      dropped += Math.max(0, Math.round(((now - last) * 60) / 1000) - 1);
    }
    observer.disconnect();
    return { longest, dropped, words: wordsDrawn() - before };
  };
  const nextFrame = () => new Promise<number>(requestAnimationFrame);
}

/** As little as it takes: one socket, one line of text. */
async function connectBareClient() {
  const { connection } = await ostrelAPI.startDashboard();
  const socket = new WebSocket(connection?.wsUrl ?? '');
  const line = document.body.appendChild(document.createElement('p'));
  line.style.cssText = 'position: fixed; inset: 0 auto auto 0';
  const replies = new Map<number, (result: { session_id: string }) => void>();
  let onEvent = (_type: string, _payload: { text: string; running: boolean }) => {};
  socket.onmessage = ({ data }) => {
    const { id, result, params } = JSON.parse(data);
    if (params) onEvent(params.type, params.payload);
    else replies.get(id)?.(result);
  };
  await new Promise((resolve) => (socket.onopen = resolve));
  let id = 0;
  const request = (method: string, params: object) =>
    new Promise<{ session_id: string }>((resolve) => {
      replies.set(++id, resolve);
      socket.send(JSON.stringify({ jsonrpc: '2.0', id, method, params }));
    });
  const { session_id } = await request('session.create', { source: 'desktop' });
  globalThis.answerBare = (text) =>
    new Promise((resolve) => {
      let start = 0;
      let time = 0;
      line.textContent = '';
      onEvent = (type, { text, running }) => {
        if (type === 'message.delta' && line.textContent === '') {
          line.textContent = text;
          void painted().then(() => (time = performance.now() - start));
        }
        if (type === 'session.info' && !running) setTimeout(() => resolve(time), 50);
      };
      const onKey = (event: KeyboardEvent) => {
        event.stopImmediatePropagation();
        start = performance.now();
        void request('prompt.submit', { session_id, text, queued: true });
      };
      window.addEventListener('keydown', onKey, { capture: true, once: true });
    });
}

// Around it

/** Answers "long" with words without end, all else with one. */
async function startModel() {
  const server = createServer(async (request, response) => {
    const body = await new Response(request as never).text();
    const endless = /"long"\}\]/.test(body);
    response.writeHead(200, { 'Content-Type': 'text/event-stream' });
    const say = (content: string) =>
      response.write(`data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`);
    say('word ');
    const start = performance.now();
    for (let said = 0; endless && !response.destroyed; await wait(2)) {
      const due = ((performance.now() - start) * WORDS_A_SECOND) / 1000;
      for (; said < due; said++) say(said % 60 === 59 ? 'end.\n\n' : 'word ');
    }
    response.end('data: [DONE]\n\n');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { url: `http://127.0.0.1:${port}/v1`, close: () => server.close() };
}

function fill(home: string): void {
  const store = createEngineStore(home);
  const now = Date.now() / 1000;
  store.session('long', { title: LONG, model: 'fast', initiator_kind: 'desktop_user', started_at: now - ROWS });
  store.db.exec('BEGIN');
  for (let row = 0; row < ROWS; row += 3) {
    store.message('long', 'user', `Question ${row / 3}`);
    store.message('long', 'assistant', 'I look for it.');
    store.message('long', 'assistant', 'There **is** an answer:\n\n- one\n- two\n\n```ts\nconst three = 3;\n```');
  }
  store.db.exec('COMMIT');
  store.close();
}

report(await measureChat());
