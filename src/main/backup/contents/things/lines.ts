/** Chooses the line on which a thing stands. Whatever no rule knows is a setting; none of them leaves a thing out. */
import type { ImportLine } from '../../../../shared/engine/backup.ts';
import { isSteeringVariable } from '../../../../shared/engine/steering-variables.ts';
import { isPlatformEnvKey } from '../../../engine-files/index.ts';
import { addressOf, isSecretName } from './secrets.ts';

/**
 * Order matters: the first rule that fits decides, so a narrow rule must stand before a broader
 * one.
 */
type Rules = readonly (readonly [line: ImportLine, fits: RegExp | ((name: string, value: unknown) => boolean)])[];

/**
 * A switch such as `use_token: true` holds no secret, whatever its name ends with.
 */
const isSecret = (name: string, value: unknown) => typeof value !== 'boolean' && isSecretName(name);
const isAddress = (_: string, value: unknown) => typeof value === 'string' && addressOf(value) !== undefined;

/**
 * Names arrive in upper case, hence patterns without the `i` flag. Rules on names come before the
 * one on values: `HTTPS_PROXY=localhost:3128` is an address by its name, though its value has no
 * scheme.
 */
const VARIABLES: Rules = [
  ['keys', /^QUORVEL_BYOK_/],
  ['orders', /_ALLOWED_\w+$|_ALLOW_ALL_USERS$/],
  ['addresses', /_PROXY$|_(?:API_)?(?:BASE|BASE_URL|ENDPOINT)$|_HOME_CHANNEL$/],
  ['programs', isSteeringVariable],
  ['programs', /_(?:COMMAND|CMD|SCRIPT|HOOK|SHELL|EXECUTABLE|BINARY|BIN)$/],
  ['addresses', isAddress],
  ['orders', isPlatformEnvKey],
  ['keys', isSecret],
];

/** These look at each part of the path. */
const SETTINGS: Rules = [
  ['programs', /(?:^|_)(?:commands?|cmd|scripts?|hooks?|exec|executable|binary|program|shell|plugins?|env)$/i],
  ['programs', /^approvals$|^command_allowlist$|toolsets$/i],
  ['orders', /^platforms$|allow(?:ed)?_(?:users|all)|unauthori[sz]ed/i],
  ['addresses', /(?:^|_)(?:base_?url|endpoint|proxy)$/i],
  ['addresses', isAddress],
  ['keys', isSecret],
  ['guidance', /prompt|instruction|personalit|^persona$|^skills$/i],
];

/**
 * A folder's files are tested together with its own name, so one script among them makes the whole
 * a program. `tools.md` is one too, as the first rule sees `tool` before the second sees `.md`.
 */
const FILES: Rules = [
  [
    'programs',
    /plugin|hook|script|workflow|tool|extension|command|\.(?:py|sh|[cm]?[jt]s|rb|pl|exe|bat|cmd|ps1|so|dll)$/i,
  ],
  ['guidance', /\.(?:md|txt)$/i],
];

const KNOWN_FILES: Readonly<Record<string, ImportLine>> = {
  plugins: 'programs',
  cron: 'schedules',
  'SOUL.md': 'guidance',
  memories: 'guidance',
  skills: 'guidance',
  'skill-bundles': 'guidance',
  '.quorvel-bundles': 'guidance',
};

/**
 * Goes rule by rule and tries every name on each, so the order of rules outweighs that of the
 * path: `platforms.x.command` is a program, not an order. An empty path fits no rule and ends as a
 * setting. Patterns must not get a `g` flag, with which `test` remembers its position between
 * calls.
 */
function lineFor(rules: Rules, names: readonly string[], value?: unknown): ImportLine {
  const fits = (rule: Rules[number][1]) =>
    names.some((name) => (typeof rule === 'function' ? rule(name, value) : rule.test(name)));
  return rules.find(([, rule]) => fits(rule))?.[0] ?? 'settings';
}

export const lineOfVariable = (name: string, value: string) => lineFor(VARIABLES, [name.toUpperCase()], value);
export const lineOfSetting = (path: readonly string[], value: unknown) => lineFor(SETTINGS, path, value);

/** `path` leads to the file or folder that counts as one thing, `names` are those of the files in it. */
export const lineOfFiles = ([top = '']: readonly string[], names: readonly string[]) =>
  Object.hasOwn(KNOWN_FILES, top) ? (KNOWN_FILES[top] as ImportLine) : lineFor(FILES, [top, ...names]);
