/** A program of the system that shows a dialog. */
export interface DialogCommand {
  program: string;
  args: string[];
  /** Texts for a script, which must never become part of it. */
  env?: Record<string, string>;
}

/**
 * Begins a dialog's script for Windows. Hiding the console hides the program's first window too, so this empty one goes
 * first. It then keeps the dialog above Quorvel's window, which is another program's.
 */
export const FIRST_WINDOW =
  'Add-Type -AssemblyName System.Windows.Forms; ' +
  '$first = New-Object System.Windows.Forms.Form -Property @{ Opacity = 0; TopMost = $true }; $first.Show(); ';
