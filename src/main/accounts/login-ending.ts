import { dirname, join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import { LOGIN_ENDINGS, type LoginEnding } from '../../shared/account.ts';
import { fieldsOf, jsonOf } from '../../shared/record.ts';
import { getRootState, replaceFile } from '../roots/index.ts';

/** Beside the pointer: the next launch opens another data root, and must still know. */
function endingFile(): string | undefined {
  const pointer = getRootState()?.pointerFile;
  return pointer && join(dirname(pointer), 'quorvel-login-ending.json');
}

/** For the sign-in form, which mostly shows after a restart. */
export function noteLoginEnding(reason: LoginEnding): void {
  try {
    const file = endingFile();
    if (file) replaceFile(file, JSON.stringify({ reason }));
  } catch (error) {
    console.warn('[auth] the form will not say why the login ended:', (error as Error).message);
  }
}

/** Undefined unless Quorvel has ended a login since somebody last signed in, out or past the gate. */
export function loginEnding(): LoginEnding | undefined {
  try {
    const { reason } = fieldsOf(jsonOf(textWhenFree(endingFile() ?? '')));
    return LOGIN_ENDINGS.find((known) => known === reason);
  } catch {
    return undefined; // no file: nothing was ended
  }
}

export function forgetLoginEnding(): void {
  try {
    const file = endingFile();
    if (file) removeWhenFree(file);
  } catch {
    // At worst an old reason stands above the form.
  }
}
