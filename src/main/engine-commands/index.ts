/*
 * Makes the one sign-in that starting and cancelling share, so that a cancel reaches the command
 * that is running.
 */
import { createEngineCommandHandlers } from './handlers.ts';
import { createProviderSignIn } from './provider-sign-in.ts';

const providerSignIn = createProviderSignIn();
export const { runOstrelAuthLogin } = providerSignIn;
export const engineCommandHandlers = createEngineCommandHandlers(providerSignIn);

export { createProviderSignInHandlers } from './provider-sign-in-handler.ts';
