import { expect, test } from 'vitest';
import { createDuties, type Duty } from './duties.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const FAILURE = { success: false, running: false, error: 'exited' };

/** A world in which gateways start, hang, break and are ended, and a keeper that goes by the rules alone. */
function world() {
  const duties = createDuties();
  const wanted: string[] = [];
  const up = new Set<string>();
  /** Their starts fail after so long. */
  const broken = new Map<string, number>();
  /** Their starts succeed after so long. */
  const slow = new Map<string, number>();
  const held = new Set<string>();
  const log: string[] = [];
  let now = 0;
  const starts = new Map<string, { duty: Duty; began: number }>();

  function goOn({ duty, began }: { duty: Duty; began: number }): void {
    const [took, failsAfter] = [now - began, broken.get(duty.profile)];
    if (failsAfter === undefined && took < (slow.get(duty.profile) ?? 0)) return;
    if (failsAfter === undefined) {
      up.add(duty.profile);
      duties.done(duty);
    } else if (took >= Math.min(failsAfter, duties.patience(duty))) duties.failed(duty, FAILURE, now);
    else return;
    starts.delete(duty.profile);
  }
  const free = () => duties.due(now).filter(({ profile }) => !held.has(profile) && !starts.has(profile));
  const isAlone = () => [...starts.values()].some(({ duty, began }) => now - began < duties.alone(duty));

  /** Lets time pass; `happens` says what else comes to pass in a second. */
  function pass(time: number, happens: (second: number) => void = () => {}): void {
    for (const end = now + time; now < end; now += SECOND) {
      happens(now / SECOND);
      const down = wanted.filter((it) => !up.has(it) && !starts.has(it));
      if (duties.untilLook(now) === 0) duties.looked(down, now);
      starts.forEach(goOn);
      const [duty] = free();
      if (isAlone() || !duty) continue;
      starts.set(duty.profile, { duty, began: now });
      log.push(`${now / SECOND} ${duty.profile}`);
    }
  }
  return { duties, up, broken, slow, held, wanted, log, pass, now: () => now };
}

test('what went down with the computer comes up at once, one after the other; later, what two looks found down', () => {
  const { wanted, up, log, pass } = world();
  wanted.push('a', 'b', 'c');
  pass(10 * SECOND);
  expect(log).toEqual(['0 a', '1 b', '2 c']);
  up.delete('b'); // crashed
  pass(2 * MINUTE, (second) => {
    if (second === 60) up.delete('c'); // the engine's own restart
    if (second === 65) up.add('c');
  });
  expect(log.slice(3)).toEqual(['80 b']);
});

test('one that crashes soon, again and again, is started ever more rarely, and counts as one that can’t start', () => {
  const { duties, wanted, up, log, pass, now } = world();
  wanted.push('a');
  pass(24 * 60 * MINUTE, () => {
    if (!up.delete('a')) return; // a second after it was up
    duties.ended('a', { since: now(), lasted: SECOND, failure: FAILURE }, now());
  });
  expect(log.length).toBeLessThan(60);
  expect(duties.failureOf('a')).toBe(FAILURE);
});

test('one that is slow is waited for, and the others come up beside it', () => {
  const { wanted, slow, up, log, pass } = world();
  wanted.push('slow', 'a', 'b');
  slow.set('slow', 90 * SECOND);
  pass(2 * MINUTE);
  expect([log, up.size]).toEqual([['0 slow', '30 a', '31 b'], 3]);
});

test('a crash that is seen counts as the first look; an engine that restarts itself is left alone', () => {
  const { duties, wanted, up, log, pass, now } = world();
  wanted.push('a', 'b');
  pass(50 * SECOND);
  for (const profile of wanted) {
    up.delete(profile);
    duties.ended(profile, { since: now(), lasted: 0, failure: FAILURE }, now());
  }
  pass(2 * MINUTE, (second) => second === 62 && up.add('b'));
  expect(log).toEqual(['0 a', '1 b', '70 a']);

  // Also one that comes in the middle of a look.
  duties.ended('b', { since: now(), lasted: 0, failure: FAILURE }, now() + SECOND);
  duties.looked([], now() + 2 * SECOND, [], now());
  expect(duties.untilLook(now() + 2 * SECOND)).toBe(19 * SECOND);
});

test('one that can’t start is tried ever more rarely, holds up no other, and at once when something was mended', () => {
  const { duties, wanted, broken, log, pass, now } = world();
  wanted.push('broken');
  broken.set('broken', SECOND);
  pass(3 * 60 * MINUTE);
  const moments = log.map((line) => Number(line.split(' ')[0]));
  const pauses = moments.slice(1).map((moment, index) => moment - (moments[index] ?? 0) - 1);
  expect(pauses.slice(0, 5)).toEqual([5, 10, 20, 40, 80]);
  expect(Math.max(...pauses)).toBe(30 * 60);
  expect(duties.failureOf('broken')).toBe(FAILURE);

  broken.delete('broken');
  duties.hurry(now(), 'other');
  expect(duties.due(now())).toEqual([]);
  duties.hurry(now(), 'broken');
  pass(10 * SECOND);
  expect([duties.failureOf('broken'), duties.has('broken')]).toEqual([undefined, false]);

  duties.add('broken', now());
  duties.askedInVain('broken', FAILURE, now());
  expect([duties.failureOf('broken'), duties.due(now())]).toEqual([FAILURE, []]);
});

test('whatever happens in whatever order, within two minutes all run that can', () => {
  for (let seed = 1; seed <= 300; seed += 1) {
    let state = seed;
    const random = (below: number) => {
      state = (state * 48_271) % 2_147_483_647;
      return state % below;
    };
    const { duties, wanted, up, broken, held, log, pass, now } = world();
    wanted.push('a', 'b', 'c', 'd', 'e');
    const any = () => wanted[random(5)] ?? 'a';
    pass(10 * MINUTE, () => {
      const [profile, event] = [any(), random(60)];
      if (event === 0) up.delete(profile); // a crash, of which only a look tells
      if (event === 1 && up.delete(profile)) duties.add(profile, now()); // an end of the application's own
      if (event === 2) held.add(profile);
      if (event === 3) held.delete(profile);
      if (event === 4 && broken.size === 0 && !up.has(profile)) broken.set(profile, 200 * SECOND); // it hangs
      if (event === 5) broken.clear();
    });
    held.clear();
    pass(2 * MINUTE);
    const missing = wanted.filter((it) => !up.has(it) && !duties.failureOf(it) && !broken.has(it));
    expect(missing, `seed ${seed}: ${log.slice(-9)}`).toEqual([]);
  }
});
