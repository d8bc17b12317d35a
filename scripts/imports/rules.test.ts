/*
 * Runs the checks on imports, programs, losses and class names against small invented sources, so
 * no path here has to exist on disk. Most tables compare only whether a fault came back or
 * undefined, which leaves its wording free to change. The class test is the exception, as it reads
 * the class name out of the message.
 */
import { expect, test } from 'vitest';
import { classClashes } from './class-names.ts';
import { lossFault } from './losses.ts';
import { programFault } from './programs.ts';
import { importCircles, importFault } from './rules.ts';

// shared-files may know processes, which stands before it in GROUND_FLOOR, but not engine-files,
// which stands after it. roots comes first, so it may know no other folder of main.
// renderer/storage.ts lies in no folder, so no index.ts is demanded.
test.each([
  ['main/history/sessions/list.ts', 'main/history/store.ts', true],
  ['main/history/sessions/list.ts', 'main/engine-files/index.ts', true],
  ['main/history/sessions/list.ts', 'main/profile-paths/profile-home.ts', false],
  ['main/shared-files/yaml/session.ts', 'main/processes/index.ts', true],
  ['main/shared-files/yaml/session.ts', 'main/engine-files/index.ts', false],
  ['main/roots/startup.ts', 'main/history/index.ts', false],
  ['renderer/shell/layout/layout.tsx', 'renderer/chat/tabs/index.ts', false],
  ['renderer/shell/layout/layout.tsx', 'renderer/storage.ts', true],
  ['renderer/chat/index.ts', 'main/history/index.ts', false],
  ['shared/record.ts', 'bridge/index.ts', false],
  ['main/gateway/ports.test.ts', 'main/profile-paths/home.fixture.ts', true],
  ['main/profile-paths/index.ts', 'main/profile-paths/home.fixture.ts', false],
])('%s importing %s: allowed is %s', (from, to, allowed) => {
  expect(importFault({ from, to, eager: true }) === undefined).toBe(allowed);
});

/**
 * The inline `type` keeps ChildProcess from counting; execFile is what makes this a start.
 */
const STARTS = "import { type ChildProcess, execFile } from 'node:child_process';\n";
test.each([
  ['main/new/fetch.ts', STARTS, false],
  ['main/new/fetch.ts', `${STARTS}const finish = await environmentFinisher();`, true],
  ['main/new/fetch.ts', "import { type ChildProcess } from 'node:child_process';", true],
  ['main/processes/run-probe.ts', STARTS, true],
  ['platform/system/open.ts', STARTS, true],
  ['main/office/tools.ts', "import * as programs from 'node:child_process';", false],
  ['main/office/tools.ts', "const { spawn } = await import('node:child_process');", false],
])('%s may start programs with %j: %s', (file, text, allowed) => {
  expect(programFault(file, text) === undefined).toBe(allowed);
});

// The last row holds lookalikes: in `<HTMLTextAreaElement` the bracket isn't directly followed by
// TextArea.
test.each([
  ['renderer/office/new.tsx', 'await window.ostrelAPI.reenableGpu();', false],
  ['renderer/office/new.tsx', "if (await mayQuit('restart')) await window.ostrelAPI.reenableGpu();", true],
  ['renderer/shell/start/new.tsx', 'window.ostrelAPI.quitApp()', true],
  ['renderer/tools/new.tsx', '<TextArea value={text} />', false],
  ['renderer/tools/new.tsx', '<Form onSubmit={save}><TextArea value={text} /></Form>', true],
  ['renderer/tools/new.tsx', 'new FormData(), useRef<HTMLTextAreaElement>(null)', true],
])('%s may hold %j: %s', (file, text, allowed) => {
  expect(lossFault(file, text) === undefined).toBe(allowed);
});

test('a circle is found, unless only a later import closes it', () => {
  const ring = (eager: boolean) => [
    { from: 'entry', to: 'a', eager: true },
    { from: 'entry', to: 'b', eager: true },
    { from: 'a', to: 'b', eager: true },
    { from: 'b', to: 'a', eager },
  ];
  // The walk goes entry, a, b and back to a. The way before the first a is cut off, and visited
  // files aren't entered again, so the ring is named once.
  expect(importCircles(ring(true))).toEqual([['a', 'b', 'a']]);
  expect(importCircles(ring(false))).toEqual([]);
});

test('a class with a rule of its own belongs to one place of the interface', () => {
  const sheet =
    '/* .nav { */ .steps, .folded { .nav { gap: 0; } } @media print { .page { gap: 0; } } .nav.wide { gap: 0; }';
  const component = "<nav className={classes('nav', shut && 'folded')}><p className=\"page wide\" /></nav>";
  const namesIn = (place: string) =>
    classClashes([['renderer/chat/a.css', sheet]], [[`renderer/${place}/b.tsx`, component]]).map(
      (fault) => /\.([a-z]+),/.exec(fault)?.[1],
    );
  expect(namesIn('shell')).toEqual(['folded', 'page']);
  expect(namesIn('chat')).toEqual([]);
});
