import { join } from 'node:path';
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import { PROVIDER_BASE_URLS } from '../../shared/models/providers.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { getArtifactCapabilities } from '../roots/index.ts';
import { cloudSetting } from './endpoints.ts';

/** The key of the managed speech and vision service: this installation's own, else the one of the online edition. */
export function revealManagedDashscopeKey(): string {
  try {
    return cloudSetting('QUORVEL_MANAGED_DASHSCOPE_API_KEY') || BUILD_SETTINGS.dashscopeKey;
  } catch {
    // An unreadable `.env` stops the engine's start elsewhere, with a reason that says so.
    return '';
  }
}

/** What every engine process gets first: local speech recognition, and online the managed services where nothing is set. */
export function injectManagedEnvironmentPrelude(env: NodeJS.ProcessEnv): void {
  const home = enginePaths.INSTALL_HOME;
  const script = join(home, 'quorvel-sensevoice-stt.py');
  env.QUORVEL_DESKTOP_STT_MODE = 'sensevoice';
  env.QUORVEL_DESKTOP_STT_ENGINE_DIR = home;
  env.QUORVEL_SENSEVOICE_DIR = join(home, 'models', 'sensevoice');
  env.OSTREL_LOCAL_STT_COMMAND = [
    posixQuoted(enginePaths.OSTREL_PYTHON),
    posixQuoted(script),
    '{input_path}',
    '{output_dir}/transcript.txt',
  ].join(' ');
  if (getArtifactCapabilities().distribution !== 'online') return;

  const defaults: Record<string, string | undefined> = {
    DASHSCOPE_API_KEY: revealManagedDashscopeKey(),
    DASHSCOPE_BASE_URL: PROVIDER_BASE_URLS.dashscope,
    HF_ENDPOINT: process.env.QUORVEL_HF_MIRROR_ENDPOINT?.trim() || BUILD_SETTINGS.modelDownloads,
    HF_HUB_DISABLE_XET: '1',
  };
  for (const [name, value] of Object.entries(defaults)) {
    if (value && !env[name]?.trim()) env[name] = value;
  }
}

const posixQuoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;
