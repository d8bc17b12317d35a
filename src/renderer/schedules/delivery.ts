import type { ConnectionMode } from '../../shared/engine/connection.ts';
import type { CronDeliveryTarget } from '../../shared/engine/schedules.ts';
import { getMessagingPlatformDefinition, isMessenger } from '../../shared/messaging/catalog.ts';
import { platformName, type Translate } from '../messaging/index.ts';

/** Where a new job's results go, given what was chosen so far. Empty when the user has to choose, or can't. */
export function deliveryChoice(chosen: string, targets: readonly CronDeliveryTarget[], mode?: ConnectionMode): string {
  if (targets.some(({ id }) => id === chosen)) return chosen;
  if (mode === 'local') return 'local';
  // Without the mode this may well be the user's own machine, where nobody expects results to go to a messenger.
  return mode ? (targets[0]?.id ?? '') : '';
}

interface Targets {
  /** Only the messengers that are set up and switched on. */
  targets?: readonly CronDeliveryTarget[];
  targetsLoadFailed?: boolean;
  mode?: ConnectionMode;
}

export type Messenger = CronDeliveryTarget & { home_env_var: string };

/** Those of `ids` whose recipient can be chosen here: another machine's contacts aren't known. */
export function messengersOf(ids: readonly string[], { targets = [], mode }: Targets): Messenger[] {
  const isMessenger = (it: CronDeliveryTarget): it is Messenger => it.home_env_var !== null && ids.includes(it.id);
  return mode === 'local' ? targets.filter(isMessenger) : [];
}

/** The first of `ids` that is a messenger from which results don't go out now. */
export function messengerOff(ids: readonly string[], { targets, targetsLoadFailed }: Targets): string | undefined {
  if (!targets || targetsLoadFailed) return undefined;
  return ids.find((id) => isMessenger(id) && getMessagingPlatformDefinition(id) && !targets.some((it) => it.id === id));
}

/**
 * Why the last result didn't arrive. Where nobody was chosen to get it, the engine names a setting that no page has;
 * once somebody is, there is nothing left to say. Until the messengers are known, neither is certain.
 */
export function deliveryFailure(
  reason: string,
  ids: readonly string[],
  view: Targets,
  t: (key: string, values: { name: string }) => string,
): string | undefined {
  if (view.mode === 'local' && !view.targets) return undefined;
  const messenger = messengersOf(ids, view).find((it) => reason.includes(it.home_env_var));
  if (!messenger) return reason;
  return messenger.home_target_set ? undefined : t('schedules.recipientMissing', { name: messenger.name });
}

/** The engine calls its own machine "local", wherever that is. */
export function targetName(id: string, { targets = [], mode = 'local' }: Targets, t: Translate): string {
  const known = targets.find((it) => it.id === id) ?? getMessagingPlatformDefinition(id);
  if (id !== 'local') return platformName(known ?? { id, name: id }, t);
  return t(mode === 'local' ? 'schedules.localDeliveryTarget' : 'schedules.farDeliveryTarget');
}
