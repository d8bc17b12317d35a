/** The gateway's messaging platforms: their settings, the sign-in by QR code, and the pairing of contacts. */
export { createMessaging } from './handlers.ts';
