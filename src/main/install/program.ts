import { existsSync } from 'node:fs';
import { enginePaths } from '../profile-paths/index.ts';
import { validateInstallLayout } from './layout.ts';

export const interpreterPresent = () => existsSync(enginePaths.OSTREL_PYTHON);

/** Interpreter and command are there; nothing is said about whether they work. */
export const backendProgramPresent = () => validateInstallLayout(enginePaths.INSTALL_HOME);

export const canInvokeOstrelCli = () => interpreterPresent() && existsSync(enginePaths.OSTREL_SCRIPT);

/** Something of an installation is there, but it can't run. */
export const programIncomplete = () =>
  !backendProgramPresent() && (interpreterPresent() || existsSync(enginePaths.OSTREL_SCRIPT));
