/*
 * Plays random sequences of sends, stops, dropped connections and turns of the engine's own
 * against a scripted engine, then looks for broken rows. `run` builds one engine and one page for
 * each seed, lets both finish and returns the problems it found with a record of what was done.
 * The engine works on one job at a time through `begin` and `work`, and `queue` holds what comes
 * in meanwhile.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { RUNTIME_ID, refuse, STORED_ID, scriptEngine, sessionInfo } from './engine.fixture.ts';
import { openPage, stubMainProcess } from './page.fixture.ts';

const wait = (ms: number) => new Promise((r) => setTimeout(r, ms));
/**
 * A linear congruential generator: the mask keeps 31 bits, so results lie between 0 and 1, and
 * equal seeds give equal sequences.
 */
function rng(seed: number) {
  let s = seed;
  return () => {
    s = (Math.imul(s, 1103515245) + 12345) & 0x7fffffff;
    return s / 0x7fffffff;
  };
}

async function run(seed: number) {
  // Seed 369 starts the generator at 369 * 7919 + 1 = 2922112. The engine's pauses and the loop of
  // actions draw from the same sequence, so timing can change which of them gets which number.
  const random = rng(seed * 7919 + 1);
  for (let i = 0; i < 5; i++) random();
  const engine = scriptEngine();
  const main = stubMainProcess();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const log: string[] = [];
  const queue: { text: string; own?: boolean }[] = [];
  let running: { text: string; stop?: boolean } | null = null;
  const alive = true;
  let n = 0;
  const emit = (type: string, payload: object = {}) => {
    if (alive) engine.say(type, payload);
  };
  const pauseRandom = () => wait(random() * 4);
  let working = false;
  type Job = { text: string; own?: boolean; stop?: boolean };
  async function work(job: Job) {
    const id = `t${++n}`;
    log.push(`run ${job.text}`);
    emit('session.info', { running: true, route: sessionInfo().route, desktop_contract: 7 });
    emit('message.start', { turn_id: id });
    let said = '';
    // The pieces for `m3` add up to `A:m3.`, the text that the check of the rows expects. A stop
    // is noticed after the next pause.
    for (const w of ['A:', job.text, '.']) {
      await pauseRandom();
      if (job.stop) break;
      said += w;
      emit('message.delta', { text: w });
    }
    emit('message.complete', { turn_id: id, text: said, status: job.stop ? 'interrupted' : 'completed' });
    running = null;
    working = false;
    emit('session.info', { running: false, route: sessionInfo().route, desktop_contract: 7 });
    const next = queue.shift();
    if (next) begin(next);
  }
  function begin(job: Job) {
    // Set before the timer fires, so that a second job in the same tick is queued and not run
    // alongside.
    working = true;
    running = job;
    setTimeout(() => work(job), 0);
  }
  const add = (job: Job) => {
    if (working) queue.push(job);
    else begin(job);
  };
  engine.methods['prompt.submit'] = ({ text }) => {
    // Read before `add`, which sets `working` itself: afterwards even the first prompt would be
    // reported as queued.
    const busy = working;
    add({ text: String(text) });
    return { status: busy ? 'queued' : 'streaming' };
  };
  engine.methods['session.interrupt'] = () => {
    // A stop throws away the waiting prompts but keeps the engine's own jobs.
    queue.splice(0, queue.length, ...queue.filter((j) => j.own));
    if (running) running.stop = true;
    return { status: 'interrupted' };
  };
  engine.methods['session.resume'] = () => ({
    session_id: RUNTIME_ID,
    stored_session_id: STORED_ID,
    running: working,
    info: sessionInfo({ running: working }),
  });
  const chat = openPage();
  const sent: Promise<unknown>[] = [];
  const did: string[] = [];
  let drops = 0,
    stops = 0;
  for (let i = 0; i < 8; i++) {
    const r = random();
    if (r < 0.5) {
      did.push(`send m${i}`);
      // A failed send becomes a value, so `Promise.all` below waits for the others too.
      sent.push(chat.send(`m${i}`).catch((e) => e));
    } else if (r < 0.62) {
      did.push('stop');
      stops++;
      void chat.stop();
    } else if (r < 0.8) {
      did.push('drop');
      drops++;
      engine.drop();
    } else {
      did.push(`own o${i}`);
      // Before the first turn has started nothing is added, though `did` still notes it.
      if (n > 0) add({ text: `o${i}`, own: true });
    }
    if (random() < 0.7) await wait(random() * 12);
  }
  await Promise.all(sent);
  // Waits about a second at most (200 times 5 ms), so a page that never stops loading ends up as a
  // problem and not as a hang.
  for (let i = 0; i < 200 && (working || chat.page.loading); i++) await wait(5);
  await wait(15);
  const rows = chat.read();
  const problems: string[] = [];
  if (chat.page.loading) problems.push('loading for ever');
  if (rows.some((r) => r.includes('…'))) problems.push('pending row');
  // Only undisturbed runs promise that each answer stands directly below its question.
  if (!drops && !stops && !did.some((d) => d.startsWith('own'))) {
    for (let i = 0; i < rows.length; i++) {
      const m = /^user (m\d+)$/.exec(rows[i]!);
      if (m && rows[i + 1] !== `agent A:${m[1]}.`) problems.push(`answer of ${m[1]} is not below it`);
    }
  }
  const submitted = engine.sent('prompt.submit').map((p) => p.text);
  if (new Set(submitted).size !== submitted.length) problems.push('sent twice');
  // Sorting as text equals the order of sending only while the numbers have one digit: `m10` would
  // come before `m2`.
  if (JSON.stringify(submitted) !== JSON.stringify([...submitted].sort())) problems.push('order');
  chat.transport.close();
  return { problems, did, rows, log };
}

test('fuzz', async () => {
  let bad = 0;
  for (let seed = 369; seed <= 900 && bad < 4; seed++) {
    const r = await run(seed);
    if (r.problems.length) {
      bad++;
      console.log(seed, JSON.stringify(r, null, 1));
    }
  }
  console.log('bad', bad);
}, 110000);
