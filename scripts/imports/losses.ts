/** Holds that what the user has typed or set going doesn't end with Quorvel unasked. */

/** The screens before the main one, where there is nothing yet to lose. */
const BEFOREHAND = /^renderer\/shell\/start\//;
const ENDS =
  /\.(?:quitApp|reenableGpu|installUpdate|authVerify|authLogout|authDeleteAccount|authRecovery\w+|orgSwitch)\b/;

/** Why this file of `src` could lose something; undefined when it can't. */
export function lossFault(file: string, text: string): string | undefined {
  if (!file.startsWith('renderer/') || file.startsWith('renderer/ui/')) return;
  const end = ENDS.exec(text)?.[0];
  if (end && !BEFOREHAND.test(file) && !/\bmayQuit\(/.test(text))
    return `ends Quorvel by ${end}: ask mayQuit first (renderer/quitting)`;
  return undefined;
}
