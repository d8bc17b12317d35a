/** An engine of another maker: it has its own name and label, brings one more file, and its installer leaves no notes. */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { root } from '../../build.ts';
import { buildEnginePayload } from '../../engine-payload.ts';
import { digestOf } from '../../engine-release.ts';

/**
 * Becomes `agent/scripted/who.py` in the payload. `VERSION` is imported when the engine runs, so
 * the answer follows the edit of `ostrel_cli/__init__.py`: release 2.0.0 says "Brightwell 2.0.0".
 */
const SCENE = `"""Says which engine answers."""
from ostrel_cli import VERSION

from . import word


@word("!who")
async def who(turn, argument):
    turn.say(f"Brightwell {VERSION}")
`;

/** Makes a release of it. A chat that comes without the proof of this very engine counts as a program's. */
async function makeOtherEngine(folder: string, version: string): Promise<string> {
  await buildEnginePayload(folder, `brightwell-${version}`);
  const payload = join(folder, 'offline-payload');
  const read = (path: string) => readFileSync(path, 'utf8');

  // Applies the changes in order, each to the result of the one before. A change that leaves the
  // text as it was fails at once, so a pattern that no longer fits the engine's source cannot pass
  // unnoticed.
  function edit(path: string, ...changes: [from: string | RegExp, to: string][]): void {
    let text = read(path);
    for (const [from, to] of changes) {
      const before = text;
      text = text.replace(from, to);
      assert.notEqual(text, before, `${path} has ${from}`);
    }
    writeFileSync(path, text);
  }
  const inEngine = (path: string) => join(payload, 'files', path);

  // Goes into the engine's own source and, below, into `engine-startup-files.json`, so that both
  // name the same label.
  const label = 'brightwell-typed-by-the-user-v1';
  edit(inEngine('ostrel_cli/__init__.py'), [/VERSION = ".*"/, `VERSION = "${version}"`]);
  edit(inEngine('ostrel_cli/main.py'), ['Ostrel {VERSION}', 'Brightwell {VERSION}']);
  edit(inEngine('ostrel_cli/_desktop_initiator.py'), [/LABEL = ".*"/, `LABEL = "${label}"`]);
  edit(inEngine('agent/session.py'), ['if by_user else None', 'if by_user else "automation"']);
  edit(inEngine('agent/scripted/__init__.py'), ['"shows")', '"shows", "who")']);
  writeFileSync(inEngine('agent/scripted/who.py'), SCENE);
  // Both patterns take the line break along, so the whole line goes and no blank one stays.
  edit(join(folder, 'install.sh'), [/^echo "\$ref" .*\n/m, ''], [/^.*\.installed-files\.json.*\n/m, '']);

  // Read without an encoding, so `size` counts bytes, not characters.
  const described = (path: string) => {
    const content = readFileSync(inEngine(path));
    return { path, size: content.length, sha256: digestOf(content) };
  };
  // Keeps the listed paths in their order, adds `more` at the end, and measures every file again.
  // It has to come after the last edit: a later one would leave a stale size and digest.
  function describeAnew(file: string, more: string[] = [], facts = {}): void {
    const list = JSON.parse(read(file));
    const paths = [...list.files.map(({ path }: { path: string }) => path), ...more];
    writeFileSync(file, JSON.stringify({ ...list, ...facts, files: paths.map(described) }));
  }
  // Only `who.py` has to be named, since the edited files are already listed.
  describeAnew(join(payload, 'payload-manifest.json'), ['agent/scripted/who.py']);
  describeAnew(join(folder, 'engine-startup-files.json'), [], { label });
  return folder;
}

/** Makes a package with that version of the engine, as its maker does. */
export async function packageWithEngine(
  folder: string,
  engine: string,
  version: string,
  ...words: string[]
): Promise<string> {
  const release = await makeOtherEngine(join(folder, `engine-${engine}`), engine);
  const order = ['scripts/package.ts', '--engine', release, '--version', version, '--to', folder, ...words];
  const { stdout } = await promisify(execFile)(process.execPath, order, { cwd: root });
  // The path is taken from the last line printed, so whatever the packaging reports before it does
  // no harm.
  return stdout.trim().split('\n').at(-1) ?? '';
}
