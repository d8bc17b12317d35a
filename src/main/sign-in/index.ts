/** Signing in and out: what the page asks, and into which data root a login goes. */
export { createSignInHandlers } from './handlers.ts';
export { findOwnRoot, findRoundedRoot, installsOf, mayHideAnother } from './own-root.ts';
export { forgetEndedLogin } from './sign-out.ts';
export { switchBlockReason, type WorkParts } from './work-identity.ts';
