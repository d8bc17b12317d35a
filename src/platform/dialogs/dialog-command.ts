/** A program of the system that shows a dialog. */
export interface DialogCommand {
  program: string;
  args: string[];
  /** Texts for a script, which must never become part of it. */
  env?: Record<string, string>;
  /** The exit code that tells of the user's closing it. Any other but 0 means that no dialog was seen. */
  closed?: number;
}

/**
 * Begins a dialog's script for Windows. Hiding the console hides the program's first window too, so this empty one goes
 * first. It then keeps the dialog above Quorvel's window, which is another program's. Where scripts may not show windows,
 * the first line makes this one end with 1.
 */
export const FIRST_WINDOW =
  "$ErrorActionPreference = 'Stop'; " +
  'Add-Type -AssemblyName System.Windows.Forms; ' +
  '$first = New-Object System.Windows.Forms.Form -Property @{ Opacity = 0; TopMost = $true }; $first.Show(); ';
