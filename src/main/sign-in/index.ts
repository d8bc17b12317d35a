/**
 * Signing in and out: what the page asks, and into which data root a login goes.
 *
 * - While the service doesn't say whose an earlier root is, it refuses: a new root would hide that one for ever.
 * - A slow service holds up no sign-in: the first chat fetches what is missing.
 * - A sign-out forgets the login here before it tells the service.
 */
export { createSignInHandlers } from './handlers.ts';
export { findOwnRoot, findRoundedRoot, installsOf, mayHideAnother } from './own-root.ts';
export { forgetEndedLogin } from './sign-out.ts';
export { switchBlockReason, type WorkParts } from './work-identity.ts';
