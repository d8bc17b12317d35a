/*
 * Plays 300 rounds of a chat against a scripted engine and checks that the page settles and agrees
 * with the store. `work` gives the engine its habits and methods; the test then takes eight random
 * steps, lets the clock run on and compares rows, prompts and stored items. Engine, store and user
 * draw from one generator per round, so a seed repeats its round only while the order of the draws
 * stays the same. Failures name the seed, the habits and the steps taken.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RUNTIME_ID, refuse, type ScriptedEngine, STORED_ID, scriptEngine, sessionInfo } from './engine.fixture.ts';
import { openPage, stubMainProcess } from './page.fixture.ts';

const ROUNDS = 300;

beforeEach(() => {
  // With a faked clock the random pauses take no real time, and 90 seconds pass at once.
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Repeatable random numbers from 0 to 1. */
function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    // `Math.imul` keeps the low 32 bits, which a plain product would lose to rounding, and the
    // mask keeps the state from being negative. The seed 7919 of round 1 becomes 626273788, so the
    // first draw is about 0.29, and of the seven receipts below the third, `blank`, is taken.
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
}

const oneOf = <T>(random: () => number, ...choices: T[]): T => choices[Math.floor(random() * choices.length)] as T;

/**
 * Gives the engine a will of its own: it answers one prompt after the other, at its own pace, and stores them. What it may
 * do one way or another, each engine does in its own.
 */
function work(engine: ScriptedEngine, random: () => number) {
  // `own` stands there three times, so it is drawn in about three of seven rounds.
  const receipt = oneOf(random, 'none', 'null', 'blank', 'another', 'own', 'own', 'own');
  const atRest = oneOf(random, 'streaming', 'queued');
  const storesLate = random() < 0.5;
  const takesWishes = random() < 0.5;
  const waiting: [text: string, turnId: string][] = [];
  const stored: { id: number; kind: string; content: string }[] = [];
  const store = (kind: string, content: string) => stored.push({ id: stored.length + 1, kind, content });
  let turn: { stopped: boolean } | null = null; // of which a crash leaves nothing
  let turns = 0;
  const pause = () => new Promise((resolve) => setTimeout(resolve, random() * 4));
  const report = (running: boolean) => engine.say('session.info', { ...sessionInfo(), running });

  async function begin(text: string, turn_id: string) {
    // Each run compares its own object with `turn` after every pause. A crash sets `turn` to null,
    // so the run ends without storing or saying anything more; a stop only marks the object, and
    // the run still ends in order.
    const own = { stopped: false };
    turn = own;
    const ask = () => store(text === 'own' ? 'process_notification' : 'user', text);
    if (!storesLate) ask();
    await pause(); // its reply goes out first
    if (turn !== own) return;
    report(true);
    engine.say('message.start', { turn_id });
    let said = '';
    for (const word of ['re: ', text, '!']) {
      await pause();
      if (turn !== own) return;
      if (own.stopped) break;
      said += word;
      engine.words(word);
    }
    // A late question is still stored before its answer, so the store has the same order either
    // way.
    if (storesLate) ask();
    if (said) store('assistant', said);
    engine.say('message.complete', { turn_id, text: said, status: own.stopped ? 'interrupted' : 'completed' });
    turn = null;
    report(false);
    const next = waiting.shift();
    if (next !== undefined) void begin(...next);
  }

  function take(text: string) {
    // An engine at rest may say `queued` although it begins at once, so the page can't conclude
    // from the status that another turn is running.
    const status = turn ? 'queued' : atRest;
    const turn_id = `t${++turns}`;
    if (turn) waiting.push([text, turn_id]);
    else void begin(text, turn_id);
    // `none` leaves `execution` out altogether, while `null` sends it with an empty name.
    // `another` gives a name such as `r1` where `message.start` will say `t1`.
    const named = { null: null, blank: ' ', another: `r${turns}`, own: turn_id, none: undefined }[receipt];
    return { status, ...(named !== undefined && { execution: { turn_id: named } }) };
  }

  engine.methods['runtime.capabilities'] = () => (takesWishes ? { owned_turn_redirect: 1 } : {});
  engine.methods['prompt.submit'] = ({ text, request_execution_receipt: wish }) =>
    wish && !takesWishes ? refuse(-32602, 'unknown parameter') : take(String(text));
  engine.methods['session.interrupt'] = () => {
    waiting.length = 0;
    if (turn) turn.stopped = true;
    return { status: 'interrupted' };
  };
  engine.methods['session.resume'] = () => {
    const running = turn !== null;
    return { session_id: RUNTIME_ID, stored_session_id: STORED_ID, running, info: sessionInfo({ running }) };
  };
  return {
    stored,
    manner: [receipt, atRest, storesLate, takesWishes].join(),
    /** A turn that nobody here asked for. */
    beginOwn: () => take('own'),
    // Unlike a mere `drop`, after which the turn goes on unheard, this also loses the turn and the
    // queue.
    crash() {
      turn = null;
      waiting.length = 0;
      engine.drop();
    },
  };
}

test('in whatever order the user sends and stops and the connection breaks, the tab comes to rest, and reads as the store does', async () => {
  for (let seed = 1; seed <= ROUNDS; seed++) {
    const random = seeded(seed * 7919);
    const engine = scriptEngine();
    const { beginOwn, crash, manner, stored } = work(engine, random);
    stubMainProcess().getSessionMessages.mockImplementation(async () => {
      await new Promise((resolve) => setTimeout(resolve, random() * 3));
      // A copy, so that what the store takes in later doesn't change what the page has already
      // read.
      return structuredClone(stored) as never[];
    });
    const chat = openPage();
    const did: string[] = [];
    const sent: Promise<unknown>[] = [];
    for (let step = 0; step < 8; step++) {
      const choice = random();
      // Of the steps about 70% send, 10% stop, 7% let the engine begin by itself and 13% lose the
      // connection, 5% of all with a crash.
      if (choice < 0.7) {
        did.push(`m${step}`);
        sent.push(chat.send(`m${step}`));
      } else if (choice < 0.8) {
        did.push('stop');
        void chat.stop();
      } else if (choice < 0.87) {
        did.push('own');
        if (chat.options().ostrelSessionId) beginOwn();
      } else {
        did.push('lost');
        if (choice < 0.95) engine.drop();
        else crash();
        if (choice >= 0.95) did.push('crash');
      }
      // In the other steps no time passes, so that actions meet while earlier ones are still under
      // way.
      if (random() < 0.7) await vi.advanceTimersByTimeAsync(random() * 12);
    }
    await vi.advanceTimersByTimeAsync(90_000);
    await Promise.all(sent);

    const rows = chat.read();
    const about = `${seed} (${manner}): ${did.join(' ')}\n${rows.join('\n')}`;
    expect(chat.page.loading, about).toBe(false);
    expect(
      rows.filter((row) => row.endsWith('…')),
      about,
    ).toEqual([]);
    const unanswered = rows.filter((row, index) => row.startsWith('user') && !rows[index + 1]?.startsWith('agent'));
    expect(unanswered, about).toEqual([]);
    const prompts = engine.sent('prompt.submit').map(({ text }) => text);
    // The texts run from `m0` to `m7`, so sorting them gives the order of sending. Being equal
    // means that no prompt was sent twice or overtook another.
    expect(prompts, about).toEqual([...new Set(prompts)].sort());
    // A crash can leave words on the page that were never stored, so such rounds, and those with a
    // stop, aren't compared with the store.
    if (!did.some((it) => ['stop', 'crash'].includes(it))) {
      const told = stored.map(({ kind, content }) => {
        if (kind === 'process_notification') return kind;
        return `${kind === 'user' ? kind : 'agent'} ${content}`;
      });
      expect(rows, `${about}\n\n${told.join('\n')}`).toEqual(told);
    }
    if (did.includes('own') || did.includes('lost')) continue;
    const asked = did.filter((it) => it !== 'stop');
    const answers = rows.map((row) => row.replace(/ ■$/, '')).filter((row) => row.startsWith('agent'));
    expect(rows, about).toHaveLength(2 * asked.length);
    // A stopped answer may be any beginning of the full one, such as `agent re: m3` without the
    // `!`. A missing answer becomes `?`, with which no full answer begins, and so is reported.
    expect(
      asked.filter((text, index) => !`agent re: ${text}!`.startsWith(answers[index] ?? '?')),
      about,
    ).toEqual([]);
    if (!did.includes('stop')) expect(answers, about).toEqual(asked.map((text) => `agent re: ${text}!`));
  }
});
