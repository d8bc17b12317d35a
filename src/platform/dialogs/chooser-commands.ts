/*
 * Translates a choice into the command lines that open a system's own chooser, and runs none of
 * them. The platform picks the branch: one command each for macOS and Windows, elsewhere two
 * programs to be tried in order. Names and extensions travel as arguments or environment variables
 * and are never written into a script.
 */
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { chooserTexts } from './chooser-texts.ts';
import { type DialogCommand, FIRST_WINDOW } from './dialog-command.ts';

/** What the user shall choose. */
export type Choice =
  { kind: 'folder' } | { kind: 'file'; name: string; extensions: string[] } | { kind: 'save'; name: string };

/**
 * Differs from 1, with which PowerShell ends when the script itself fails, so a cancel is not
 * taken for a missing dialog.
 */
const CANCELLED_ON_WINDOWS = 7;

/** The system's own choosers, the best first. Each prints the path, or nothing when the user cancels. */
export function chooserCommands(choice: Choice, platform: NodeJS.Platform, home = homedir()): DialogCommand[] {
  // Needs no `closed` code: the script turns a cancel into empty output with exit code 0.
  if (platform === 'darwin') return [{ program: 'osascript', args: macScript(choice) }];
  if (platform === 'win32') return [windowsChooser(choice)];
  const title = chooserTexts()[choice.kind];
  return [
    { program: 'zenity', args: ['--file-selection', `--title=${title}`, ...zenityOptions(choice, home)], closed: 1 },
    { program: 'kdialog', args: ['--title', title, ...kdialogOptions(choice, home)], closed: 1 },
  ];
}

function patterns(extensions: string[], separator: string): string {
  // With a blank between them, zip and txt become "*.zip *.txt".
  return extensions.map((extension) => `*.${extension}`).join(separator);
}

function zenityOptions(choice: Choice, home: string): string[] {
  // The slash at the end makes zenity open inside the folder instead of selecting it in its
  // parent.
  if (choice.kind === 'folder') return ['--directory', `--filename=${home}/`];
  // Only the last part of the name counts: "../a.txt" is proposed as a.txt in the home folder.
  if (choice.kind === 'save')
    return ['--save', '--confirm-overwrite', `--filename=${join(home, basename(choice.name))}`];
  // A bar ends the filter's name, so "A|B" with zip becomes "A B | *.zip".
  const filter = `${choice.name.replaceAll('|', ' ')} | ${patterns(choice.extensions, ' ')}`;
  return [`--filename=${home}/`, `--file-filter=${filter}`];
}

function kdialogOptions(choice: Choice, home: string): string[] {
  if (choice.kind === 'folder') return ['--getexistingdirectory', home];
  if (choice.kind === 'save') return ['--getsavefilename', join(home, basename(choice.name))];
  return ['--getopenfilename', home, `${choice.name} (${patterns(choice.extensions, ' ')})`];
}

function macScript(choice: Choice): string[] {
  // -128 is the user's cancelling; any other error ends the script with a code.
  const script = (expression: string) => [
    '-e',
    `on run texts\ntry\nreturn POSIX path of (${expression})\non error number -128\nreturn ""\nend try\nend run`,
  ];
  if (choice.kind === 'folder') return script('choose folder');
  if (choice.kind === 'save') return [...script('choose file name default name (item 1 of texts)'), choice.name];
  // The extensions follow the script as arguments, so `texts` is already the list that `of type`
  // takes.
  return [...script('choose file of type texts'), ...choice.extensions];
}

function windowsChooser(choice: Choice): DialogCommand {
  const [dialog, result, env] = windowsDialog(choice);
  const script =
    `${FIRST_WINDOW}[Console]::OutputEncoding = [Text.Encoding]::UTF8; ` +
    `$d = New-Object System.Windows.Forms.${dialog}; ` +
    `if ($d.ShowDialog($first) -ne 'OK') { exit ${CANCELLED_ON_WINDOWS} }; [Console]::Out.Write($d.${result})`;
  const args = ['-NoProfile', '-STA', '-Command', script];
  return { program: 'powershell.exe', args, env, closed: CANCELLED_ON_WINDOWS };
}

/**
 * The first text goes right behind the type's name in New-Object and may therefore carry
 * -Property; the second is the property read after OK.
 */
function windowsDialog(choice: Choice): [dialog: string, result: string, env: Record<string, string>] {
  if (choice.kind === 'folder') return ['FolderBrowserDialog', 'SelectedPath', {}];
  if (choice.kind === 'save') {
    return ['SaveFileDialog -Property @{ FileName = $env:QUORVEL_NAME }', 'FileName', { QUORVEL_NAME: choice.name }];
  }
  const filter = `${choice.name.replaceAll('|', ' ')}|${patterns(choice.extensions, ';')}`;
  return ['OpenFileDialog -Property @{ Filter = $env:QUORVEL_FILTER }', 'FileName', { QUORVEL_FILTER: filter }];
}
