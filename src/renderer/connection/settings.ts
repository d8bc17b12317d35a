import { askTogether } from '../ask-together.ts';

/** The connection's settings as they are now. */
export const readConnectionConfig = askTogether(() => window.ostrelAPI.getConnectionConfig());
