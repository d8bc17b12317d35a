import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser } from '../browser/find.ts';
import { STAYS } from '../browser/flags.ts';
import { type DialogCommand, FIRST_WINDOW } from './dialog-command.ts';
import { dialogPage, escapeHtml } from './markup.ts';

/** Programs that can show an error without our window, the best first. */
function errorBoxCommands(title: string, text: string, platform: NodeJS.Platform): DialogCommand[] {
  if (platform === 'darwin') {
    const script = 'on run texts\ndisplay alert (item 1 of texts) message (item 2 of texts) as critical\nend run';
    return [{ program: 'osascript', args: ['-e', script, title, text] }];
  }
  if (platform === 'win32') {
    const script =
      FIRST_WINDOW +
      "[void][System.Windows.Forms.MessageBox]::Show($first, $env:QUORVEL_TEXT, $env:QUORVEL_TITLE, 'OK', 'Error')";
    const args = ['-NoProfile', '-STA', '-Command', script];
    return [{ program: 'powershell.exe', args, env: { QUORVEL_TITLE: title, QUORVEL_TEXT: text } }];
  }
  return [
    { program: 'zenity', args: ['--error', '--no-markup', `--title=${title}`, `--text=${text}`], closed: 1 },
    { program: 'kdialog', args: ['--title', title, '--error', text], closed: 1 },
  ];
}

/** Shows an error and waits until it was read; also written to standard error, for whoever started us there. */
export function showErrorBox(title: string, text: string, platform = process.platform): void {
  process.stderr.write(`${title}\n${text}\n`);
  if (process.env.QUORVEL_HEADLESS === '1') return;
  for (const { program, args, env, closed } of errorBoxCommands(title, text, platform)) {
    const options = { stdio: 'ignore', env: { ...process.env, ...env }, windowsHide: true } as const;
    const { status } = spawnSync(program, args, options);
    if (status === 0 || status === closed) return;
  }
  showInBrowser(title, text);
}

/** The last resort: a window of the browser with a profile for the moment. */
function showInBrowser(title: string, text: string): void {
  const browser = findBrowser();
  if (!browser) return;
  const profile = mkdtempSync(join(tmpdir(), 'quorvel-error-'));
  const page = dialogPage(
    title,
    `<h1>${escapeHtml(title)}</h1><p>${escapeHtml(text)}</p><footer><button autofocus onclick="window.close()">OK</button></footer>`,
  );
  const flags = [
    ...STAYS,
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    '--window-size=460,240',
  ];
  if (process.getuid?.() === 0) flags.push('--no-sandbox', '--test-type');
  const address = `--app=data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
  spawnSync(browser, [...flags, `--user-data-dir=${profile}`, address], { stdio: 'ignore' });
  try {
    rmSync(profile, { recursive: true, force: true });
  } catch {
    // Windows keeps what somebody still holds, and whoever shows an error is about to quit.
  }
}
