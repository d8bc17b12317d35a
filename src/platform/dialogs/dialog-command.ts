/** A program of the system that shows a dialog. */
export interface DialogCommand {
  program: string;
  args: string[];
  /** Texts for a script, which must never become part of it. */
  env?: Record<string, string>;
}
