import { createEngineCommandHandlers } from './handlers.ts';
import { createEngineSignIn } from './sign-in.ts';

export const { runOstrelAuthLogin, cancelOstrelAuthLogin } = createEngineSignIn();
export const engineCommandHandlers = createEngineCommandHandlers({ cancelOstrelAuthLogin });

export { exportSession } from './session-export.ts';
export { createProviderSignInHandlers } from './sign-in-handler.ts';
