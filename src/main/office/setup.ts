import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import type { KavrinResult, KavrinSetupProgress } from '../../shared/office.ts';
import { stripAnsi } from '../engine-files/index.ts';
import { type CommandInvocation, createCommandInvocation, createNpmCommandInvocation } from './invocation.ts';
import { isCloned, officeFolder, writeKavrinSettings } from './settings.ts';
import { findNpm, resolveCommand, toolEnvironment } from './tools.ts';

type Emit = (text: string) => void;

/** Throws with a line that says what failed. */
async function runTool(name: string, { command, args, ...options }: CommandInvocation, cwd: string, emit: Emit) {
  const env = toolEnvironment();
  const tool = spawn(command, args, { ...options, cwd, env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  for (const stream of [tool.stdout, tool.stderr])
    stream.setEncoding('utf8').on('data', (text) => emit(stripAnsi(text)));
  const [code] = await once(tool, 'close').catch((error) => {
    throw new Error(`Failed to run ${name.split(' ')[0]}: ${error.message}`);
  });
  if (code !== 0) throw new Error(`${name} failed (exit code ${code})`);
}

/** Fetches or updates the office, and installs what it depends on. */
export async function setupKavrin(
  repository: string,
  onProgress: (progress: KavrinSetupProgress) => void,
): Promise<KavrinResult> {
  let log = '';
  const under =
    (step: 1 | 2, title: string): Emit =>
    (text) => {
      log += text;
      onProgress({ step, totalSteps: 2, title, detail: text.trim().slice(0, 120), log });
    };
  try {
    const git = await resolveCommand('git');
    if (isCloned()) {
      under(1, 'Kavrin already cloned')('Repository already exists, pulling latest...\n');
      const pull = createCommandInvocation(git, ['pull', '--ff-only']);
      await runTool('git pull', pull, officeFolder(), under(1, 'Updating Kavrin...')).catch(() => {}); // the old one will do
    } else {
      if (!repository) throw new Error('This build names no repository for the office.');
      const emit = under(1, 'Cloning Kavrin repository...');
      emit('Cloning from GitHub...\n');
      await runTool('git clone', createCommandInvocation(git, ['clone', repository, officeFolder()]), homedir(), emit);
      emit('Clone complete.\n');
    }
    const emit = under(2, 'Installing dependencies...');
    emit('Running npm install...\n');
    await runTool('npm install', createNpmCommandInvocation(await findNpm(), ['install']), officeFolder(), emit);
    emit('Dependencies installed successfully.\n');
    await writeKavrinSettings();
    return { success: true };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
}
