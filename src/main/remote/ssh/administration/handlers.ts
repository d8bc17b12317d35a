/**
 * All that is set or managed on the host. It needs no gateway there: only files and the engine's command line.
 *
 * - The editors of `engine-files` change a file's text, which is written only if it is still what was read.
 * - Only a new `API_SERVER_KEY` and an update restart a gateway.
 * - The route and the saved models come from `config.yaml` and `models.json`, whichever way the chats take.
 */
import type { ModelChangeDeps } from '../../model-change.ts';
import { sshKeyHandlers } from './keys.ts';
import { sshMemoryHandlers } from './memory.ts';
import { createSshModelHandlers } from './models.ts';
import { sshProfileHandlers } from './profiles.ts';
import { sshReportHandlers } from './reports.ts';
import { sshSettingsHandlers } from './settings.ts';
import { createSshSkillHandlers } from './skills.ts';
import { createSshUpdateHandlers } from './update.ts';

export const createSshAdministration = (deps: ModelChangeDeps & { skillConnection(revision?: string): unknown }) => ({
  ...sshKeyHandlers,
  ...sshMemoryHandlers,
  ...sshProfileHandlers,
  ...sshReportHandlers,
  ...sshSettingsHandlers,
  ...createSshModelHandlers(deps),
  ...createSshSkillHandlers(deps.skillConnection),
  ...createSshUpdateHandlers(deps.captureContext),
});
