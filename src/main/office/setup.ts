import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { moveWhenFree, removeWhenFree } from '../../platform/files/index.ts';
import type { KavrinResult, KavrinSetupProgress } from '../../shared/office.ts';
import { environmentFinisher, stripAnsi } from '../engine-files/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { failed } from './failure.ts';
import { type CommandInvocation, createCommandInvocation, createNpmCommandInvocation } from './invocation.ts';
import { isCloned, isInstalled, officeFolder, unfinishedMark, writeKavrinSettings } from './settings.ts';
import { findNpm, resolveCommand, toolEnvironment } from './tools.ts';

type Emit = (text: string) => void;

/** Git itself waits for a silent line without end, and in a terminal for a name that nobody is asked for here. */
const GIT_GIVES_UP = { GIT_HTTP_LOW_SPEED_LIMIT: '1', GIT_HTTP_LOW_SPEED_TIME: '60', GIT_TERMINAL_PROMPT: '0' };

/** `task` is the tool with its first word, like "git clone". */
async function runTool(task: string, invocation: CommandInvocation, cwd: string, emit: Emit): Promise<KavrinResult> {
  const { command, args, ...options } = invocation;
  const finish = await environmentFinisher(profileOrActive());
  const env = finish({ ...GIT_GIVES_UP, ...toolEnvironment() });
  let end = () => {};
  try {
    const tool = spawn(command, args, { ...options, cwd, env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
    // Left behind, it would work in the same folder as that of the next run, and git removes it when it fails.
    end = () => void tool.kill();
    process.once('exit', end);
    for (const stream of [tool.stdout, tool.stderr])
      stream.setEncoding('utf8').on('data', (text) => emit(stripAnsi(text)));
    const [code, signal] = await once(tool, 'close');
    return code === 0 ? { success: true } : failed('tool-failed', { task, code: code ?? signal });
  } catch (error) {
    return failed('tool-not-run', { tool: task.replace(/ .*/, ''), reason: (error as Error).message });
  } finally {
    process.off('exit', end);
  }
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
  const git = await resolveCommand('git');
  if (isCloned()) {
    under(1, 'Kavrin already cloned')('Repository already exists, pulling latest...\n');
    const pull = createCommandInvocation(git, ['pull', '--ff-only']);
    await runTool('git pull', pull, officeFolder(), under(1, 'Updating Kavrin...')); // else the old one will do
  } else {
    if (!repository) return failed('no-repository');
    const emit = under(1, 'Cloning Kavrin repository...');
    emit('Cloning from GitHub...\n');
    // Git refuses a folder that a killed clone has left, so the office gets its name only when it is whole.
    const part = `${officeFolder()}.part`;
    await rm(part, { recursive: true, force: true });
    const clone = createCommandInvocation(git, ['clone', repository, part]);
    const cloned = await runTool('git clone', clone, homedir(), emit);
    if (!cloned.success) return cloned;
    await moveWhenFree(part, officeFolder());
    emit('Clone complete.\n');
  }
  const emit = under(2, 'Installing dependencies...');
  emit('Running npm install...\n');
  const install = createNpmCommandInvocation(await findNpm(), ['install']);
  if (!isInstalled()) await writeFile(unfinishedMark(), '');
  const installed = await runTool('npm install', install, officeFolder(), emit);
  if (!installed.success) return installed;
  removeWhenFree(unfinishedMark());
  emit('Dependencies installed successfully.\n');
  await writeKavrinSettings();
  return installed;
}
