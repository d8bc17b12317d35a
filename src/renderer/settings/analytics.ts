import { readItem, writeItem } from '../storage.ts';

const ANALYTICS_CONSENT_KEY = 'quorvel-analytics-enabled';

/** Whether the user has agreed to usage analytics. This build has no key for them, and sends nothing either way. */
export const isAnalyticsEnabled = (): boolean => readItem(ANALYTICS_CONSENT_KEY) === 'true';

export const setAnalyticsConsent = (agreed: boolean): void => writeItem(ANALYTICS_CONSENT_KEY, String(agreed));
