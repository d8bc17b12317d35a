import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { glob } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { buildEnginePayload } from './engine-payload.ts';

const run = promisify(execFile);
const SYSTEM = '/usr/bin/python3';

test('an engine that was installed from a Python environment finds its packages, also after its update', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-environment-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const environment = join(folder, 'environment');
  await run(SYSTEM, ['-m', 'venv', '--without-pip', environment]);
  const where = 'import fastapi, os; print(os.path.dirname(os.path.dirname(fastapi.__file__)))';
  const packages = (await run(SYSTEM, ['-c', where])).stdout.trim();
  const [own = ''] = await Array.fromAsync(glob(join(environment, 'lib/python3*/site-packages')));
  for await (const name of glob('*', { cwd: packages })) symlinkSync(join(packages, name), join(own, name));

  await buildEnginePayload(folder);
  const installer = join(folder, 'install.sh');
  const withoutSystems = readFileSync(installer, 'utf8').replaceAll(SYSTEM, '/nowhere/python3');
  writeFileSync(installer, withoutSystems);
  const engine = join(folder, 'ostrel-agent');
  const PATH = [join(engine, 'venv/bin'), join(environment, 'bin'), process.env.PATH].join(delimiter);
  const env = { ...process.env, PATH, OSTREL_HOME: folder, OSTREL_INSTALL_DIR: engine };
  for (const stage of ['installation', 'update']) {
    await run('bash', [installer, '--payload-dir', join(folder, 'offline-payload')], { env });
    const found = await run(join(engine, 'venv/bin/python'), ['-c', where]);
    expect(found.stdout.trim(), stage).toBe(own);
  }
});
