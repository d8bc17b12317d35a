/*
 * Runs the usage runtime against a box fixture and a real SQLite table, to show that spending
 * reaches the box once in spite of lost replies, restarts, replaced stores and damaged ledgers.
 * office builds the data root and takes a first sample of the empty table; the tests then change
 * the engine's counters or the box's behaviour and compare the box's totals with what was spent. A
 * second launch on the same root plays the next run of the app. The last test reads the profiles
 * directly, without a report.
 */
import { copyFileSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sharedSkill } from '../../../../peers/box/record.ts';
import { usageTotals } from '../../../../peers/box/reports.ts';
import { dataRoot, runningBox } from '../office.fixture.ts';
import { collectUsageProfiles } from './collect.ts';
import type { UsageReportResult } from './exchange.ts';
import { createUsageRuntime } from './runtime.ts';

// Replaces one function and keeps the rest of the module real, since the ledger creates files
// through it.
vi.mock(import('../../roots/index.ts'), async (real) => ({
  ...(await real()),
  getArtifactCapabilities: () => ({ distribution: 'offline' }) as never,
}));

/**
 * Longer than the limit of a single exchange, so that reportWithin ends because the reports are
 * done and not because time is up.
 */
const PATIENT_MS = 50_000;
const REPORT = '/api/v1/devices/report';

/** A data root with a box, and an engine's table that `spend` writes. */
async function office() {
  const box = await runningBox('B1', { skills: [sharedSkill('minutes')] });
  const files = dataRoot();
  await files.sync({ address: box.address });
  const store = new DatabaseSync(join(files.root, 'state.db'));
  onTestFinished(() => store.close());
  // The defaults let spend set three columns. input_tokens may be null, which one test uses as a
  // bad row.
  store.exec(`CREATE TABLE session_model_usage (session_id PRIMARY KEY, model DEFAULT 'practice',
    billing_provider DEFAULT 'custom', billing_base_url, billing_mode DEFAULT '', task DEFAULT '', input_tokens INTEGER,
    cache_read_tokens DEFAULT 0, cache_write_tokens DEFAULT 0, output_tokens DEFAULT 0)`);
  // REPLACE overwrites the session's row, as a running counter does: 10 and then 25 mean 25 spent,
  // not 35.
  const insert = store.prepare(
    'REPLACE INTO session_model_usage (session_id, billing_base_url, input_tokens) VALUES (?, ?, ?)',
  );
  const results: UsageReportResult['status'][] = [];
  // Shared by the launches of one office, because a refusal has to outlast a runtime.
  const blocked = new Set<string>();
  function launch() {
    const runtime = createUsageRuntime({
      root: files.root,
      current: () => true,
      blocked,
      synchronize: async () => {},
      onReport: ({ status }) => results.push(status),
    });
    onTestFinished(runtime.stop);
    return runtime;
  }
  const spend = (session: string, tokens: number | null) =>
    insert.run(session, `http://${box.address}:18500/v1`, tokens);
  const usage = launch();
  // Sets the baseline while the table is empty; spending before the first sample would pass for
  // the past.
  await usage.sample();
  return { ...files, box, usage, launch, spend, results };
}

test('a reply that is cut off brings the same report again, also from the next run, and nothing counts twice', async () => {
  const { box, usage, launch, spend, results } = await office();
  spend('a', 10);
  await usage.sample();
  // The box takes the report, but its answer breaks off, so the runtime can't know that it
  // arrived.
  box.switches = { on: REPORT, cut: true };
  await usage.report();
  expect(usage.pendingReportDays('B1')).toBe(1);
  usage.stop();

  box.switches = {};
  spend('a', 25);
  const next = launch();
  await next.sample();
  await next.reportWithin(PATIENT_MS);
  // The stored report goes out again with its old count, although 25 has been sampled by now.
  expect(box.accepted[1]).toEqual(box.accepted[0]);
  // The repeated report leaves the grown total pending, so reportWithin sends another. Its 25
  // replaces the day's 10 at the box.
  expect([results, usageTotals(box).inputTokens, next.pendingReportDays('B1')]).toEqual([
    ['failed', 'sent', 'sent'],
    25,
    0,
  ]);
});

test('a report that is answered in the middle of a sample loses neither', async () => {
  const { box, usage, spend } = await office();
  spend('a', 10);
  await usage.sample();
  const reported = usage.report();
  // Spent while the report is under way; whether it gets into that one or the next is left open.
  spend('b', 5);
  await Promise.all([reported, usage.sample()]);
  await usage.report();
  expect([usageTotals(box).inputTokens, usage.pendingReportDays('B1')]).toEqual([15, 0]);
});

test('another box at the address hears nothing, and one that refused the device is not asked again', async () => {
  const { box, usage, launch, results } = await office();
  // The hello now shows another serial, so the exchange ends before a report is prepared.
  box.serial = 'B2';
  await usage.report();
  Object.assign(box, { serial: 'B1', switches: { status: 403 } });
  await usage.report();
  const asked = box.requests.length;
  // The new runtime has the same blocked set and answers from it: the number of requests stays as
  // it was.
  await launch().report();
  expect([results, box.accepted, box.requests.length]).toEqual([['wrong-box', 'blocked', 'blocked'], [], asked]);
});

test("a stranger's refusal at the box's old address doesn't end the reports to the box", async () => {
  const { box, usage, sync, results } = await office();
  box.switches = { status: 403 };
  await usage.report();
  // The same serial at a new address makes another key in the blocked set, so the reports begin
  // again.
  await sync({ address: (await runningBox('B1')).address });
  await usage.report();
  expect(results).toEqual(['blocked', 'sent']);
});

test('a store that was away, or comes from a backup, counts nothing a second time', async () => {
  const { root, box, usage, spend } = await office();
  const [store, away, backup] = ['state.db', 'away.db', 'backup.db'].map((name) => join(root, name)) as [
    string,
    string,
    string,
  ];
  spend('a', 10);
  copyFileSync(store, backup);
  await usage.sample();
  // With no store the sample sees an empty list; the file's return with its 10 tokens must not
  // look like new use.
  renameSync(store, away);
  await usage.sample();
  renameSync(away, store);
  await usage.sample();

  spend('a', 0);
  await usage.sample();
  // The backup still says 10 while the last sample saw 0. It is another file under the old name,
  // so the rise isn't usage.
  renameSync(backup, store);
  await usage.reportWithin(PATIENT_MS);
  expect(usageTotals(box).inputTokens).toBe(10);
});

test('an import counts what was spent just before it, and nothing of the past that it brings into the same file', async () => {
  const { box, usage, spend } = await office();
  spend('a', 10);
  // The 10 are counted first, then the baseline is dropped, and the 500 become part of the new
  // one. Of the later 15 only 5 are new, which makes 15 in total.
  await usage.countBefore('default', async () => spend('before', 500));
  await usage.sample();
  spend('a', 15);
  await usage.reportWithin(PATIENT_MS);
  expect(usageTotals(box).inputTokens).toBe(15);
});

test('the box sets the interval of the reports', async () => {
  const { box, usage } = await office();
  // The first reply turns the hourly timer into one of a second, so the second report comes
  // without a call.
  box.device.reportIntervalSec = 1;
  await usage.report();
  await expect.poll(() => box.accepted.length).toBeGreaterThan(1);
});

test('a stop ends the wait for the last report, which the next run sends', async () => {
  const { box, usage, launch, spend } = await office();
  spend('a', 10);
  await usage.sample();
  // Far longer than finish would wait by itself, so just the stop can end it early.
  box.switches = { on: REPORT, delayMs: 60_000 };
  const finished = usage.finish();
  usage.stop();
  // The immediate fires after the waiting promise callbacks have run; undefined therefore shows
  // that the stop released finish at once.
  expect(await Promise.race([finished, new Promise((late) => setImmediate(late, 'late'))])).toBeUndefined();
  box.switches = {};
  await launch().report();
  expect(usageTotals(box).inputTokens).toBe(10);
});

test('a damaged ledger is kept byte for byte, and its successor begins without counting the past', async () => {
  const { root, box, usage, spend } = await office();
  // An opening brace and two bytes that aren't UTF-8: a copy made by way of text would differ.
  const damaged = Buffer.from([0x7b, 0xff, 0xfe]);
  writeFileSync(join(root, 'intranet-usage.json'), damaged);
  spend('a', 10);
  await usage.finish();
  const copies = readdirSync(root).filter((name) => name.startsWith('intranet-usage.invalid-'));
  expect(copies.map((name) => readFileSync(join(root, name)))).toEqual([damaged]);
  // The 10 were in the table at the new ledger's first sample, so they form its baseline and the
  // report has no usage rows.
  expect(box.accepted).toMatchObject([{ usage: [] }]);
});

test("one bad row leaves a profile's tokens out; a skill of the same name, or a link, its skills", async () => {
  const { root, write, spend } = await office();
  spend('a', 10);
  spend('b', null);
  write('profiles/named/skills/mine/SKILL.md', '---\nname: minutes\n---\n');
  // Without front matter this skill is called own and wouldn't conflict with minutes; the link
  // added next is what makes the conflict.
  write('profiles/linked/skills/own/SKILL.md', 'Mine.');
  symlinkSync(join(root, 'profiles/named/skills'), join(root, 'profiles/linked/skills/more'));
  const seen = collectUsageProfiles(root).map(({ profile, usage, skills }) => [profile, [usage, skills[0]?.conflict]]);
  // The null row costs default its usage but not its skills. The other two have no store, which
  // reads as an empty list and not as undefined.
  expect(Object.fromEntries(seen)).toEqual({ default: [undefined, false], named: [[], true], linked: [[], true] });
});
