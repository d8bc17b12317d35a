/*
 * Builds four addresses from one configured host, so they move together; paths are appended as
 * they stand, so a trailing slash in `serviceHost` would double.
 */
import { BUILD_SETTINGS } from './build-settings.ts';

const SERVICE = BUILD_SETTINGS.serviceHost;

export const QUORVEL_IDENTITY_URL_DEFAULT = `${SERVICE}/quorvel/api/v1`;
export const QUORVEL_NEWAPI_BASE_URL_DEFAULT = `${SERVICE}/quorvel/newapi/v1`;

export const PRIVACY_URL = `${SERVICE}/privacy`;
export const TERMS_URL = `${SERVICE}/terms`;

/** Every address of the maker's that is built in. */
export const COMMERCIAL_BUNDLE_ENDPOINTS = [QUORVEL_IDENTITY_URL_DEFAULT, QUORVEL_NEWAPI_BASE_URL_DEFAULT];
