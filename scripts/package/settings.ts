/** A maker's settings: read from a file, completed, and looked through before anything is built. */
import { createPublicKey } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { enterpriseCenterUrl } from '../../src/main/organizations/enterprise-center.ts';
import { type BuildSettings, CHECKOUT_SETTINGS } from '../../src/shared/build-settings.ts';
import { isRecord } from '../../src/shared/record.ts';

/** Reads the file's settings over those of the checkout. Throws a text for people. */
export function readSettings(file: string): BuildSettings {
  if (!existsSync(file)) throw new Error(`There is no file ${file}.`);
  let given: unknown;
  try {
    given = JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    throw new Error(`${file} can't be read as JSON: ${(error as Error).message}`);
  }
  const faults: string[] = [];
  // `complete` collects faults instead of throwing, so that one message names them all. The cast
  // below relies on the throw before it.
  const settings = complete(given, CHECKOUT_SETTINGS, '', faults);
  if (faults.length > 0) throw new Error(`${file}: ${faults.join('; ')}.`);
  return settings as BuildSettings;
}

/**
 * Lists are asked for first, since `typeof` calls them objects too.
 */
const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : isRecord(value) ? 'object' : typeof value);

/** A misspelt name would leave the setting empty without a word. */
function complete(given: unknown, known: unknown, name: string, faults: string[]): unknown {
  // The known value decides the type. Answering it after a fault lets the walk go on to the other
  // settings; the result is never used, as `readSettings` throws.
  if (kindOf(given) !== kindOf(known)) {
    faults.push(`${name || 'the whole'} must be of type ${kindOf(known)}`);
    return known;
  }
  const names = isRecord(known) ? Object.keys(known) : [];
  // Texts and lists are taken as given, without a look at a list's items. So is an object that is
  // empty in the checkout: it has no known names to compare with.
  if (!isRecord(given) || !isRecord(known) || names.length === 0) return given;
  const full = (key: string) => (name ? `${name}.${key}` : key);
  for (const key of Object.keys(given)) if (!names.includes(key)) faults.push(`there is no setting ${full(key)}`);
  // For `{ registry: { files: 1 } }` the inner call gets the name registry.files, and reports that
  // registry.files must be of type string. Keys that weren't given keep the checkout's value, also
  // inside a group that was given in part.
  const completed = (key: string) => (key in given ? complete(given[key], known[key], full(key), faults) : known[key]);
  return Object.fromEntries(names.map((key) => [key, completed(key)]));
}

/**
 * `URL.parse` answers null for a text that is no address, where `new URL` would throw.
 */
const isHttps = (address: string) => URL.parse(address)?.protocol === 'https:';
/** Empty, or an address that the interface opens. */
const isLink = (address: string) => !address || isHttps(address);

/** It is fetched from a shell, too. A trial's mirrors stand on this machine. */
const isMirror = (address: string) =>
  (isHttps(address) || /^http:\/\/127\.0\.0\.1[:/]/.test(address)) && !/[\s'"?#]/.test(address);

function isPublicKey(pem: string): boolean {
  try {
    // `createPublicKey` also takes a private key and derives the public one, so a private PEM has
    // to be turned away by its header. What can't be read as a key throws, and counts as none.
    return !pem.includes('PRIVATE') && createPublicKey(pem).asymmetricKeyType === 'ed25519';
  } catch {
    return false;
  }
}

/** Why an application with these settings couldn't work. */
export function settingFaults(settings: BuildSettings, online: boolean): string[] {
  const { mirrors, serviceHost, updateKey, registry, community, enterpriseCentre, memoryProviderUrls } = settings;
  // Each name is a fault's text, and its value says whether the fault is present. A service on
  // plain http gives only the first, since the second asks for https before it looks at the host;
  // https with :443 behind the host gives only the second.
  const faults = {
    'serviceHost must begin with https://, else the application ends at its start': !isHttps(serviceHost),
    'serviceHost must be a host alone, without port, name or path, else its models are never used':
      isHttps(serviceHost) && !/^https:\/\/[^/?#:@\s]+$/i.test(serviceHost),
    'serviceHost is missing': online && URL.parse(serviceHost)?.hostname.endsWith('.example') === true,
    'mirrors must name two different addresses': online && (mirrors.length !== 2 || mirrors[0] === mirrors[1]),
    'each of the mirrors must be an https address without blanks, quotes, ? and #': !mirrors.every(isMirror),
    'updateKey must be the public half of an Ed25519 key, as PEM': (online || !!updateKey) && !isPublicKey(updateKey),
    'officeRepository is missing': online && !settings.officeRepository,
    'enterpriseCentre must be an https address without a path':
      !!enterpriseCentre && !enterpriseCenterUrl(enterpriseCentre, '1', false),
    'codeSender is missing': online && !settings.codeSender,
    'organisationTokenPrefix must be one word': !/^\S+$/.test(settings.organisationTokenPrefix),
    'dashscopeKey must be one word': /\s/.test(settings.dashscopeKey),
    'modelDownloads must be an https address': !isLink(settings.modelDownloads),
    'registry needs files and fileList, both https addresses':
      !!(registry.files || registry.fileList) && !(isHttps(registry.files) && isHttps(registry.fileList)),
    'community.qrPicture must be a data URL or an https address':
      !/^data:image\//.test(community.qrPicture) && !isLink(community.qrPicture),
    'registry.webView, registryPage, community.website and memoryProviderUrls must be https addresses': ![
      ...[registry.webView, settings.registryPage, community.website],
      ...Object.values(memoryProviderUrls),
    ].every(isLink),
  };
  return Object.entries(faults).flatMap(([fault, present]) => (present ? [fault] : []));
}

/**
 * `emptySettings` leaves these out for the offline edition. They are compared with full names, so
 * a nested one would need its group, as in registry.files.
 */
const OF_ONLINE = ['mirrors', 'updateKey', 'enterpriseCentre', 'dashscopeKey', 'modelDownloads'];

/** What the application does without, where the maker gives nothing. */
export function emptySettings({ engineRef: _, ...settings }: BuildSettings, online: boolean): string[] {
  return emptyIn(settings).filter((name) => online || !OF_ONLINE.includes(name));
}

function emptyIn(settings: object, group = ''): string[] {
  return Object.entries(settings).flatMap(([name, value]) => {
    // `Object.values` of a text gives its characters, so the length is 0 for an empty text, list
    // or object alike. An empty `website` in `community` comes out as community.website.
    if (Object.values(value).length === 0) return [group + name]; // texts and lists too
    return isRecord(value) ? emptyIn(value, `${name}.`) : [];
  });
}
