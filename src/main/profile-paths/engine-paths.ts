import { join } from 'node:path';

const windows = process.platform === 'win32';

/**
 * Where the engine lives. The environment is asked at each reading: the start-up step chooses the data root
 * before anything reads it, and a test points `OSTREL_HOME` at a home of its own.
 */
export const enginePaths = {
  /** The active data root; also the default profile's home. */
  get OSTREL_HOME(): string {
    const home = process.env.OSTREL_HOME;
    if (!home) throw new Error('OSTREL_HOME is read before the data root was chosen');
    return home;
  },
  /** The root that holds the engine's program, shared by all data roots. */
  get INSTALL_HOME(): string {
    return process.env.QUORVEL_INSTALL_HOME || this.OSTREL_HOME;
  },
  get OSTREL_REPO(): string {
    return join(this.INSTALL_HOME, 'ostrel-agent');
  },
  get OSTREL_VENV(): string {
    return join(this.OSTREL_REPO, 'venv');
  },
  get OSTREL_PYTHON(): string {
    return windows ? join(this.OSTREL_VENV, 'Scripts', 'python.exe') : join(this.OSTREL_VENV, 'bin', 'python');
  },
  get OSTREL_SCRIPT(): string {
    return join(this.OSTREL_REPO, 'ostrel');
  },
  /** The model library, which all profiles share. */
  get SAVED_MODELS(): string {
    return join(this.OSTREL_HOME, 'models.json');
  },
  get PROFILES_DIR(): string {
    return join(this.OSTREL_HOME, 'profiles');
  },
};
