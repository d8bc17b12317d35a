/*
 * Merges the channel tables of the single areas into one object, keyed by channel name. All names
 * share one flat space: of two equal keys the later spread wins without an error and replaces the
 * earlier signature, so a new channel needs a name that no other table uses. The type below is
 * derived from the merged object, so a table that isn't spread here is missing from both.
 */
import { accountsChannels } from './accounts.ts';
import { appChannels } from './app.ts';
import { billingChannels } from './billing.ts';
import { boardChannels } from './boards.ts';
import { boxesChannels } from './boxes.ts';
import { chatChannels } from './chat.ts';
import { configHealthChannels } from './config-health.ts';
import { draftChannels } from './drafts.ts';
import { engineFilesChannels } from './engine-files.ts';
import { gatewayChannels } from './gateway.ts';
import { historyChannels } from './history.ts';
import { installChannels } from './install.ts';
import { mcpChannels, registryChannels } from './mcp.ts';
import { messagingChannels } from './messaging.ts';
import { modelsChannels } from './models.ts';
import { officeChannels } from './office.ts';
import { outboxChannels } from './outbox.ts';
import { profileChannels } from './profiles.ts';
import { projectFileChannels } from './project-files.ts';
import { remoteChannels } from './remote.ts';
import { scheduleChannels } from './schedules.ts';
import { skillChannels } from './skills.ts';
import { voiceChannels } from './voice.ts';

/** Every request channel between the page and the main process. The voice channels have bridge objects of their own. */
export const requestChannels = {
  ...accountsChannels,
  ...appChannels,
  ...billingChannels,
  ...boxesChannels,
  ...chatChannels,
  ...configHealthChannels,
  ...draftChannels,
  ...engineFilesChannels,
  ...gatewayChannels,
  ...historyChannels,
  ...installChannels,
  ...mcpChannels,
  ...modelsChannels,
  ...registryChannels,
  ...officeChannels,
  ...outboxChannels,
  ...profileChannels,
  ...projectFileChannels,
  ...remoteChannels,
  ...scheduleChannels,
  ...boardChannels,
  ...messagingChannels,
  ...skillChannels,
  ...voiceChannels,
};

/**
 * The union of the merged keys, such as "list-profiles" or "registry-fetch". It follows the object
 * by itself when a table gains or loses a key.
 */
export type RequestChannel = keyof typeof requestChannels;
