/** Holds that nothing the user has typed or set going in the window is lost unasked. */

/** The screens before the main one, where there is nothing yet to lose. */
const BEFOREHAND = /^renderer\/shell\/start\//;
const ENDS =
  /\.(?:quitApp|reenableGpu|installUpdate|authVerify|authLogout|authDeleteAccount|authRecovery\w+|orgSwitch)\b/;

const TYPES = /<TextArea\b/;
/** `renderer/ui` counts what is typed in any of them. */
const KEEPS = /<Form(?:Dialog)?\b|\buseUnsaved(?:Form)?\(/;

/** Why this file of `src` could lose something; undefined when it can't. */
export function lossFault(file: string, text: string): string | undefined {
  if (!file.startsWith('renderer/') || file.startsWith('renderer/ui/')) return;
  const end = ENDS.exec(text)?.[0];
  if (end && !BEFOREHAND.test(file) && !/\bmayQuit\(/.test(text))
    return `ends Quorvel by ${end}: ask mayQuit first (renderer/quitting)`;
  if (TYPES.test(text) && !KEEPS.test(text))
    return 'has a TextArea that nobody asks about before Quorvel ends: use Form, FormDialog or useUnsaved (renderer/ui)';
  return undefined;
}
