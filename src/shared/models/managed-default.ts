import { PROVIDER_BASE_URLS } from './providers.ts';

/** The route that a new installation with the cloud begins with. */
export const DEEPSEEK_MODEL = 'deepseek-v4-flash-vision-exp';
export const DEEPSEEK_BASE_URL = PROVIDER_BASE_URLS.deepseek as string;
