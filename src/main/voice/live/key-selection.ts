/** Which of the user's own keys, if any, pays for a call on the chat's route. */
import { fieldsOf, isRecord, listOf, textOf } from '../../../shared/record.ts';
import type { VoiceAccount } from '../../../shared/voice/live.ts';
import { OFFICIAL_ENDPOINT } from '../service.ts';

type Row = Record<string, unknown>;

export type KeyRefusal =
  | 'config-missing'
  | 'provider-missing'
  | 'endpoint-unofficial'
  | 'chat-model-not-on-provider'
  | 'provider-ambiguous'
  | 'provider-not-found'
  | 'managed-provider'
  | 'provider-disabled'
  | 'owned-key-unavailable';

interface KeySources {
  config: Readonly<Row>;
  /** The profile's value of an environment name. */
  lookUp(name: string): string;
  /** Providers that a box manages. */
  managed: readonly string[];
}

/**
 * A blank or a dollar sign after the prefix fails, so text with an unexpanded reference in it is
 * not taken for a key.
 */
const KEY_FORM = /^sk-[^\s$]+$/;
const trimmed = (value: unknown) => textOf(value).trim();
const nameOf = (name: unknown) =>
  trimmed(name)
    .toLowerCase()
    .replace(/^custom:/, '');
const official = (address: unknown) =>
  typeof address === 'string' && address.toLowerCase().replace(/\/$/, '') === OFFICIAL_ENDPOINT;

/**
 * The first check that fails names the refusal, and the key is looked up last, when exactly one
 * row is left that is neither managed nor off and leads to the official endpoint.
 */
export function selectVoiceCredential(
  { config, lookUp, managed }: KeySources,
  account: Omit<VoiceAccount, 'profile'>,
): { key: string } | { refusal: KeyRefusal } {
  if (Object.keys(config).length === 0) return { refusal: 'config-missing' };
  const { provider, baseUrl, model } = account;
  const wanted = provider.trim().toLowerCase();
  if (!wanted) return { refusal: 'provider-missing' };
  // A named provider may come without an address, as the row's own is checked further down.
  // "custom" names no row, so there the address has to be given and official.
  if ((wanted === 'custom' || baseUrl) && !official(baseUrl)) return { refusal: 'endpoint-unofficial' };

  const candidates = providerRows(config, account).filter(
    (row) => nameOf(row.name) && (wanted === 'custom' ? official(row.base_url) : nameOf(row.name) === nameOf(wanted)),
  );
  // Filtered in a second step so that the refusal can tell a provider that lacks this model from
  // one that isn't there at all.
  const [row, ...others] = candidates.filter((candidate) => declaresModel(candidate, model));
  if (!row) return { refusal: candidates.length > 0 ? 'chat-model-not-on-provider' : 'provider-not-found' };
  if (others.length > 0) return { refusal: 'provider-ambiguous' };
  if (managed.map(nameOf).includes(nameOf(row.name))) return { refusal: 'managed-provider' };
  // A row without the field gives the text "undefined" and counts as on; false, 0 and "Off" all
  // count as off.
  if (/^(false|0|off|no)$/i.test(String(row.enabled))) return { refusal: 'provider-disabled' };
  if (!official(row.base_url)) return { refusal: 'endpoint-unofficial' };

  const key = keyOf(row, lookUp);
  return KEY_FORM.test(key) ? { key } : { refusal: 'owned-key-unavailable' };
}

function providerRows(config: Readonly<Row>, chat: Omit<VoiceAccount, 'profile'>): Row[] {
  const listed = listOf(config.custom_providers).map(fieldsOf);
  // The map's key replaces any name inside the entry, and an empty api or url falls through to the
  // next address field.
  const mapped = Object.entries(fieldsOf(config.providers)).map(([name, entry]) => {
    const row = fieldsOf(entry);
    return { ...row, name, base_url: row.api || row.url || row.base_url };
  });
  const rows = [...listed, ...mapped];
  // A row named openai rules out the built-in one even if it is disabled or leads elsewhere;
  // otherwise the call would go ahead on a row that the user didn't write.
  if (rows.some((row) => nameOf(row.name) === 'openai')) return rows;

  // Without a row, "openai" is the vendor itself: as the profile's default, and as a chat's own choice.
  const block = fieldsOf(config.model);
  const address = block.provider === 'openai' ? block.base_url : undefined;
  const isDefault = block.provider === 'openai' && official(address || OFFICIAL_ENDPOINT);
  const isChats = chat.provider === 'openai' && official(chat.baseUrl || address || OFFICIAL_ENDPOINT);
  if (!isDefault && !isChats) return rows;
  // The chat's model goes over the block's, whose default stays: a default of "other" and a chat
  // on "gpt" make a row that declares both.
  const own = { ...(isDefault && block), ...(isChats && { model: chat.model }) };
  return [...rows, { ...own, name: 'openai', base_url: OFFICIAL_ENDPOINT, key_env: 'OPENAI_API_KEY' }];
}

/**
 * The models may be a map keyed by name, or a list of names or of entries with an id or a name. A
 * row that lists none of these declares nothing and is passed over.
 */
function declaresModel({ model: used, default_model, default: fallback, models }: Row, model: string): boolean {
  if ([used, default_model, fallback].includes(model)) return true;
  if (!Array.isArray(models)) return isRecord(models) && Object.hasOwn(models, model);
  return models.some((entry) => [entry, fieldsOf(entry).id, fieldsOf(entry).name].includes(model));
}

/** A row may name only a variable of its own: never another provider's key, or a managed one. */
function keyOf(row: Row, lookUp: KeySources['lookUp']): string {
  const written = trimmed(row.api_key);
  if (KEY_FORM.test(written)) return written;
  // A reference in api_key wins over key_env; any other text there that isn't a key is ignored in
  // favour of key_env.
  const variable = /^\$\{([A-Z0-9_]+)\}$/.exec(written)?.[1] ?? trimmed(row.key_env);
  // A row called "My work" may name MY_WORK_API_KEY: lower-cased, "custom:" dropped, upper-cased,
  // and the blank turned into an underscore.
  const own = `${nameOf(row.name)
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '_')}_API_KEY`;
  return variable === 'OPENAI_API_KEY' || variable === own ? lookUp(variable).trim() : '';
}

/** Nothing when the configured name is no model's. */
export function configuredLiveModel(config: Readonly<Row>): string | undefined {
  // The default stands in for an absent field only. Empty text or null stays as it is and fails
  // the test below.
  const { gpt_live_model: model = 'gpt-live-1.1' } = fieldsOf(config.voice);
  return typeof model === 'string' && /^[A-Za-z0-9][\w.:/-]{0,255}$/.test(model) ? model : undefined;
}
