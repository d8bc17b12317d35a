import type { CheckedRoute } from '../models/model-route.ts';

/** What stops a chat, if anything does. The interface has its own words for each code. */
export type ChatReadiness =
  | {
      ok: true;
      /** A model that can take the place of one that the managed service no longer has. */
      suggestedModel?: CheckedRoute;
      /** The engine is left to choose, and nothing here gives it anything to choose from. */
      unconfigured?: true;
    }
  | {
      ok: false;
      code:
        | 'LOGIN_REQUIRED'
        | 'NO_ACTIVE_MODEL'
        | 'BOX_MODEL_GONE'
        | 'BOX_REPLACED'
        | 'MODEL_OUTAGE'
        | 'MISSING_API_KEY';
      message: string;
      /** The screen that mends it. */
      fixLocation: 'setup' | 'models' | 'providers';
      /** The `.env` key that the provider needs. */
      expectedEnvKey?: string;
    };
