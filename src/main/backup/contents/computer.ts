/**
 * What belongs to the computer and not to an agent: where the engine's own servers listen and with which key, which
 * installation this is, and where its logins go. No backup changes it, and a new agent gets its own.
 */
import { isUtf8 } from 'node:buffer';
import { ArchiveError } from '../../archives/index.ts';
import { editedEnvText, envStatements, readConfigDocument, readEnv } from '../../engine-files/index.ts';
import { profileExists } from '../../profile-paths/index.ts';
import {
  isMapping,
  openYaml,
  parseNodes,
  parseYaml,
  renderBlock,
  valueAt,
  withoutRepeatedKeys,
  type YamlNode,
} from '../../shared-files/index.ts';

/** The keys of the user's own providers have the application's prefix, too. */
export const isComputersVariable = (name: string) => /^(?:API_SERVER_|QUORVEL_(?!BYOK_))/.test(name.toUpperCase());

const SETTINGS = [['platforms', 'api_server'], ['api_server'], ['API_SERVER_KEY'], ['QUORVEL_INSTALL_ID']] as const;

/** The settings without those of the computer. */
export function withoutComputers(config: Record<string, unknown>): Record<string, unknown> {
  const { platforms, api_server: _server, API_SERVER_KEY: _key, QUORVEL_INSTALL_ID: _id, ...rest } = config;
  if (!isMapping(platforms)) return platforms ? { ...rest, platforms } : rest;
  const { api_server: _, ...others } = platforms;
  return Object.keys(others).length > 0 ? { ...rest, platforms: others } : rest;
}

/** One that takes more is made to be read wrongly. */
const MOST_PASSES = 9;

/** The archive's `.env` with this computer's variables in place of its own. */
export function withComputersVariables(bytes: Buffer, profile: string): Buffer {
  const here = Object.entries(profileExists(profile) ? presentEnv(profile) : {});
  const encoding = isUtf8(bytes) ? 'utf8' : 'latin1'; // which gives every byte back as it was
  let text = bytes.toString(encoding);
  try {
    // Behind a quote that was left open may stand others, which are read only once it is gone.
    for (let pass = 0; pass < MOST_PASSES; pass++) {
      const brought = envStatements(text).map(({ key = '' }) => [key, undefined] as const);
      const changes = Object.fromEntries([...brought, ...here].filter(([name]) => isComputersVariable(name)));
      const edited = editedEnvText(text, changes, '.env');
      if (edited === undefined) return pass === 0 ? bytes : Buffer.from(text, encoding);
      text = edited;
    }
  } catch (cause) {
    throw new ArchiveError('archive-damaged', { entry: '.env', cause });
  }
  throw new ArchiveError('archive-damaged', { entry: '.env' });
}

/** The same for `config.yaml`. One that can't be read stays as it is, and the question says so. */
export function withComputersSettings(bytes: Buffer, profile: string): Buffer {
  const here = profileExists(profile) ? readConfigDocument(profile) : {};
  const brought = bytes.toString('utf8');
  let config: unknown;
  let text: string | undefined;
  try {
    config = parseYaml(brought, { repeatedKeys: true }).value;
    text = withoutRepeatedKeys(brought);
  } catch {
    return bytes;
  }
  const changes = SETTINGS.map((path) => [path, valueAt(here, path)] as const);
  if (text !== undefined && isReadAlike(text)) {
    if (changes.every(([path, value]) => value === undefined && valueAt(config, path) === undefined))
      return text === brought ? bytes : Buffer.from(text);
    try {
      const session = openYaml(text);
      for (const [path, value] of changes) session.set([...path], value);
      return Buffer.from(session.text());
    } catch {
      // Too tangled for a small edit.
    }
  }
  return Buffer.from(renderBlock(withHere(config, here), 0, '\n'));
}

/**
 * Whether the engine surely reads in this text what the question tells. It ends lines, and so comments, at more signs
 * than we do, and takes the last of two merges.
 */
function isReadAlike(text: string): boolean {
  const mergesTwice = ({ kind, children }: YamlNode): boolean =>
    children.some(mergesTwice) ||
    (kind === 'mapping' && children.filter((child, at) => at % 2 === 0 && child.text === '<<').length > 1);
  const root = parseNodes(text);
  return !/[\x85\u2028\u2029]/.test(text) && !(root && mergesTwice(root));
}

function withHere(config: unknown, here: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const brought = isMapping(config) ? withoutComputers(config) : {};
  const server = valueAt(here, SETTINGS[0]);
  const platforms = server === undefined ? {} : { platforms: { ...Object(brought.platforms), api_server: server } };
  const { api_server, API_SERVER_KEY, QUORVEL_INSTALL_ID } = here;
  return { ...brought, ...platforms, api_server, API_SERVER_KEY, QUORVEL_INSTALL_ID };
}

function presentEnv(profile: string) {
  try {
    return readEnv(profile);
  } catch {
    return {}; // An import may be what mends it.
  }
}
