import type { DeviceBox } from '../../box-manifest/index.ts';
import { listProfileNames } from '../../engine-files/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import type { Activation } from './activation.ts';
import { restartRuntime } from './admission.ts';
import { isRestartOwed, markRestartOwed } from './owed-restart.ts';
import { boxRuntimeVersion } from './runtime-version.ts';

/**
 * The messengers and schedules of the other profiles run too. They follow a box that has moved, so that they don't speak
 * with whoever is at its old address. One at work is restarted after a later synchronisation.
 */
export async function followElsewhere(it: Activation, box: DeviceBox): Promise<void> {
  try {
    await follow(it, box);
  } catch (error) {
    // A profile that can't be read now follows later, and takes nothing from this one.
    console.warn('[intranet] another profile stays behind:', (error as Error).name);
  }
}

async function follow(it: Activation, { address, serialNumber }: DeviceBox): Promise<void> {
  for (const folder of await it.session.follow({ address, serialNumber })) markRestartOwed(folder, true);
  for (const profile of await listProfileNames()) {
    const profileDir = profileHome(profile);
    if (profile === it.state.profile || !isRestartOwed(profileDir)) continue;
    const version = () => boxRuntimeVersion(it.root, profileDir);
    const other = { ...it, profileDir, version, state: { ...it.state, profile } };
    const outcome = await restartRuntime(other, version()).catch(() => 'failed'); // It stays owed.
    if (outcome === 'ready') markRestartOwed(profileDir, false);
  }
}
