/** A maker's settings: read from a file, completed, and looked through before anything is built. */
import { createPublicKey } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { enterpriseCenterUrl } from '../../src/main/organizations/enterprise-center.ts';
import { type BuildSettings, CHECKOUT_SETTINGS } from '../../src/shared/build-settings.ts';
import { isRecord } from '../../src/shared/record.ts';

/** Reads the file's settings over those of the checkout. Throws a text for people. */
export function readSettings(file: string): BuildSettings {
  let given: unknown;
  try {
    given = JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    throw new Error(`${file} can't be read as JSON: ${(error as Error).message}`);
  }
  const faults: string[] = [];
  const settings = complete(given, CHECKOUT_SETTINGS, '', faults);
  if (faults.length > 0) throw new Error(`${file}: ${faults.join('; ')}.`);
  return settings as BuildSettings;
}

const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : isRecord(value) ? 'object' : typeof value);

/** A misspelt name would leave the setting empty without a word. */
function complete(given: unknown, known: unknown, name: string, faults: string[]): unknown {
  if (kindOf(given) !== kindOf(known)) faults.push(`${name || 'the whole'} must be of type ${kindOf(known)}`);
  else if (isRecord(given) && isRecord(known) && (name === '' || Object.keys(known).length > 0)) {
    for (const key of Object.keys(given)) if (!(key in known)) faults.push(`there is no setting ${name}${key}`);
    const parts = Object.entries(known).map(([key, value]) => [
      key,
      key in given ? complete(given[key], value, `${name}${key}`, faults) : value,
    ]);
    return Object.fromEntries(parts);
  }
  return given;
}

const isHttps = (address: string) => URL.parse(address)?.protocol === 'https:';
/** A trial's mirrors stand on this machine. */
const isFetched = (address: string) => isHttps(address) || /^http:\/\/127\.0\.0\.1[:/]/.test(address);

function isPublicKey(pem: string): boolean {
  try {
    return !pem.includes('PRIVATE') && createPublicKey(pem).asymmetricKeyType === 'ed25519';
  } catch {
    return false;
  }
}

/** Why an application with these settings couldn't work. */
export function settingFaults(settings: BuildSettings, online: boolean): string[] {
  const { mirrors, serviceHost, updateKey, registry, community, enterpriseCentre, modelDownloads } = settings;
  const service = URL.parse(serviceHost);
  const faults = {
    'serviceHost must begin with https://, else the application ends at its start': !isHttps(serviceHost),
    'serviceHost must be a host alone, without port, name or path: models of the service would get no key':
      isHttps(serviceHost) && !/^https:\/\/[^/?#:@\s]+$/i.test(serviceHost),
    'serviceHost is missing': online && service?.hostname.endsWith('.example') === true,
    'mirrors must name two different addresses': online && (mirrors.length !== 2 || mirrors[0] === mirrors[1]),
    'each of the mirrors must begin with https:// and hold neither blanks nor quotes': !mirrors.every(
      (mirror) => isFetched(mirror) && !/[\s'"?#]/.test(mirror),
    ),
    'updateKey must be the public half of an Ed25519 key, as PEM':
      (online || updateKey !== '') && !isPublicKey(updateKey),
    'officeRepository is missing': online && !settings.officeRepository,
    'enterpriseCentre must be an https origin':
      Boolean(enterpriseCentre) && !enterpriseCenterUrl(enterpriseCentre, '1', false),
    'organisationTokenPrefix must be a text without blanks': !/^\S+$/.test(settings.organisationTokenPrefix),
    'dashscopeKey must be one word': /\s/.test(settings.dashscopeKey),
    'modelDownloads must begin with https://': Boolean(modelDownloads) && !isHttps(modelDownloads),
    'registry needs both files and fileList, each beginning with https://':
      Boolean(registry.files || registry.fileList) && !(isHttps(registry.files) && isHttps(registry.fileList)),
    'community.qrPicture must be a data URL or begin with https://':
      Boolean(community.qrPicture) && !/^(data:image|https:)/.test(community.qrPicture),
  };
  return Object.entries(faults).flatMap(([fault, present]) => (present ? [fault] : []));
}

const isEmpty = (value: unknown): boolean =>
  isRecord(value) ? Object.values(value).every(isEmpty) : value === '' || (Array.isArray(value) && value.length === 0);

/** What works without, but isn't there. */
export function emptySettings(settings: BuildSettings, online: boolean): string[] {
  const { engineRef: _, mirrors, updateKey, dashscopeKey, modelDownloads, enterpriseCentre, ...everywhere } = settings;
  const { makerName, qrPicture, website } = settings.community;
  const looked = {
    ...everywhere,
    community: '-',
    'community.makerName': makerName,
    'community.qrPicture': qrPicture,
    'community.website': website,
    ...(online && { dashscopeKey, modelDownloads, enterpriseCentre }),
  };
  return Object.entries(looked).flatMap(([name, value]) => (isEmpty(value) ? [name] : []));
}
