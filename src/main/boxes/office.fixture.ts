/*
 * Gives tests a box to talk to and a temporary data root to synchronize with it. The data root is
 * an object whose methods write and read files, open sessions, run synchronizations and say yes to
 * what a snapshot asks. Servers and folders are cleaned up through `onTestFinished`, so both
 * helpers have to be called inside a running test.
 */
import { randomInt } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { type Box, boxRecord } from '../../../peers/box/record.ts';
import { startBox } from '../../../peers/box/server.ts';
import { openSession, synchronizeWith } from './at-once.fixture.ts';
import { askedOffers } from './consent/offers.ts';
import type { ManagedSessionOptions } from './session/types.ts';
import type { BoxSyncRequest, BoxSyncResult } from './sync/types.ts';

/** The ports of a box are fixed, so each test's box takes another of loopback's sixteen million addresses. */
export const loopbackAddress = () => `127.${randomInt(1, 255)}.${randomInt(1, 255)}.${randomInt(1, 255)}`;

/** A box that runs until the test ends. */
export async function runningBox(serial = 'B1', more: Partial<Box> = {}): Promise<Box> {
  const box = boxRecord(loopbackAddress(), serial, more);
  onTestFinished((await startBox(box)).close);
  return box;
}

/** Every file below a folder, by path. */
function filesIn(root: string): Record<string, string> {
  // Folders show only through the files in them: an empty one leaves no trace in the result.
  const entries = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = entries
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => !path.includes('.quorvel-files.lock'));
  // Sorted and relative to the root, so two listings can be compared although each root has a
  // random name.
  return Object.fromEntries(paths.sort().map((path) => [relative(root, path), readFileSync(path, 'utf8')]));
}

/** A data root with these files, for one test. */
export function dataRoot(files: Record<string, string> = {}) {
  const root = mkdtempSync(join(tmpdir(), 'quorvel-boxes-'));
  const logs = [vi.spyOn(console, 'warn'), vi.spyOn(console, 'info')].map((spy) => spy.mockImplementation(() => {}));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));

  function write(name: string, text: string): void {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }

  // Given files come last, so a test's own `.env` replaces the default one whole, its install id
  // included.
  for (const [name, text] of Object.entries({ '.env': 'QUORVEL_INSTALL_ID=device-1\n', ...files })) write(name, text);
  return {
    root,
    write,
    read: (name: string) => readFileSync(join(root, name), 'utf8'),
    files: () => filesIn(root),
    // One line for each argument, all warnings before all infos, whatever their order in time.
    logged: () => logs.flatMap(({ mock }) => mock.calls.flat()).join('\n'),
    session: (more?: Partial<ManagedSessionOptions>) => openSession(root, more),
    /** The user's yes to all that the snapshot asks. */
    allow({ snapshot }: BoxSyncResult): boolean {
      // Models and services are asked about alike; rows without a question add no id, and without
      // a snapshot there are no offers.
      const rows = [...(snapshot?.models ?? []), ...(snapshot?.mcpServers ?? [])];
      const offers = snapshot
        ? askedOffers(
            snapshot,
            rows.flatMap(({ question }) => question?.id ?? []),
          )
        : [];
      return openSession(root).allow(snapshot?.box.serialNumber ?? '', offers);
    },
    sync: (more?: Partial<BoxSyncRequest>) => synchronizeWith(root, more),
  };
}
