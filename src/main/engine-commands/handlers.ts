/*
 * Answers the page's requests to cancel a sign-in, export a conversation and look up a model's
 * reasoning level.
 */
import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { Handlers } from '../../bridge/index.ts';
import { getReasoningOverrides, reasoningOverrideForModel } from '../engine-files/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { exportSession } from './session-export.ts';

/**
 * The cancel function is handed in because it must share its state with the sign-in it ends. An
 * empty model or a missing override becomes null.
 */
export const createEngineCommandHandlers = ({ cancelOstrelAuthLogin }: { cancelOstrelAuthLogin(): boolean }) =>
  ({
    'oauth-login-cancel': cancelOstrelAuthLogin,
    'export-session': exportSession,
    'get-reasoning-override': ({ model, profile }) =>
      (model && reasoningOverrideForModel(getReasoningOverrides(profileOrActive(profile)), model)?.level) || null,
  }) satisfies Handlers<typeof engineFilesChannels>;
