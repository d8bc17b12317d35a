import { assertProfileExists, profilePaths } from '../../profile-paths/index.ts';
import { askPipe } from '../../shared-files/index.ts';
import { lastCommandSecrets, loadCommandSecrets } from '../keys/command-secrets.ts';
import { environmentFinisher, type FinishEnvironment } from '../settings/proxy.ts';
import { syncChineseReasoningPrompt } from '../settings/reasoning-language.ts';
import { listProfileNames } from './profile-list.ts';

/** The server and the gateway of a profile start together, and share one answer of its command. */
const SECRETS_MAX_AGE_MS = 5000;

/**
 * Awaited before any engine process of a profile starts; `addCommandSecrets`, and last what this answers, then complete
 * its environment. Rejects only for a profile that is gone, which a start would bring back as an empty folder. With
 * `reusesSecrets`, whatever its command or its secret manager's pipe answered last will do.
 */
export async function prepareProfileForStart(
  profile?: string | null,
  reusesSecrets = false,
): Promise<FinishEnvironment> {
  assertProfileExists(profile);
  syncChineseReasoningPrompt(profile);
  const secrets = reusesSecrets
    ? [lastCommandSecrets(profile)]
    : [loadCommandSecrets(profile, SECRETS_MAX_AGE_MS), askPipe(profilePaths(profile).envFile, SECRETS_MAX_AGE_MS)];
  const [finish] = await Promise.all([environmentFinisher(profile), ...secrets]);
  return finish;
}

/** At the start of the application: whoever reads a profile's keys first would wait for the user with the whole window. */
export async function askSecretManagers(): Promise<void> {
  const profiles = await listProfileNames().catch(() => ['default']); // The others are asked when they are needed.
  await Promise.all(profiles.map((profile) => askPipe(profilePaths(profile).envFile)));
}
