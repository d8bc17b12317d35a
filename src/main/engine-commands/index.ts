import { createEngineCommandHandlers } from './handlers.ts';
import { createProviderSignIn } from './provider-sign-in.ts';

export const { runOstrelAuthLogin, cancelOstrelAuthLogin } = createProviderSignIn();
export const engineCommandHandlers = createEngineCommandHandlers({ cancelOstrelAuthLogin });

export { createProviderSignInHandlers } from './provider-sign-in-handler.ts';
export { exportSession } from './session-export.ts';
