import { parseEndpoint } from './endpoint.ts';

/** The engine's API modes. Comparison is exact; the empty text means that a route names none. */
const MODEL_API_MODES = [
  'chat_completions',
  'codex_responses',
  'anthropic_messages',
  'bedrock_converse',
  'codex_app_server',
] as const;

export type ModelApiMode = (typeof MODEL_API_MODES)[number];

/** A model as it is reached: the same model at another endpoint is another route. */
export interface ModelRoute {
  provider: string;
  model: string;
  /** Empty for the provider's own endpoint. */
  baseUrl: string;
  /** Absent when the route names none. What comes from a file or an engine may be no mode that this version knows. */
  apiMode?: string;
}

/** Two routes are the same exactly when all four texts agree. */
interface ModelRouteIdentity extends ModelRoute {
  apiMode: '' | ModelApiMode;
}

/** A route that can be asked for: an API mode that it names is one of the engine's, or empty for the engine's own choice. */
export interface CheckedRoute extends ModelRoute {
  apiMode?: '' | ModelApiMode;
}

/** An API mode that is absent, empty or named: three different things. */
export interface ApiModeField {
  present: boolean;
  value?: '' | ModelApiMode;
}

/** The profile's active route, as the `model` block of its `config.yaml` gives it. */
export interface ModelConfig extends ModelRoute {
  supportsVision?: boolean;
  managedDefaultProof?: string;
}

/** The same as the page gets it. */
export interface ActiveModelConfig extends ModelConfig {
  /** A box on the network has published it. */
  boxReadOnly?: true;
  /** Where in `.env` the key of its server is kept. */
  keyVariable?: string;
}

/** A session's choice of a route. It is complete but for what it leaves empty, and never inherits an API mode. */
export interface ModelRouteOverride extends Partial<ModelRoute> {
  /** Also the empty text replaces the profile's endpoint. */
  baseUrl?: string;
  managedDefaultProof?: string;
}

/** The form in which endpoints are compared. Never throws: text that is no URL only loses its trailing slashes. */
export function normalizeModelBaseUrl(value: unknown): string {
  const text = value ? String(value).trim() : '';
  const url = parseEndpoint(text);
  if (!url) return text.replace(/\/+$/, '');
  const host = url.hostname.toLowerCase().replace(/\.$/, '');
  const port = url.port ? `:${url.port}` : '';
  return `${url.protocol}//${host}${port}${url.pathname.replace(/\/+$/, '')}${url.search}${url.hash}`;
}

export function isSameEndpoint(one: unknown, other: unknown): boolean {
  return normalizeModelBaseUrl(one) === normalizeModelBaseUrl(other);
}

/** Whether a key for the one may go to the other: they differ in their path only, and not by the loss of encryption. */
export function isSameHost(one: string | undefined, other: string): boolean {
  const [from, to] = [parseEndpoint(one ?? ''), parseEndpoint(other)];
  return from !== null && from.host === to?.host && (to.protocol === 'https:' || from.protocol === to.protocol);
}

export function normalizeModelApiMode(value: unknown): '' | ModelApiMode {
  const mode = value ? String(value).trim() : '';
  if (mode === '' || isApiMode(mode)) return mode;
  throw new Error(`invalid-model-api-mode:${mode}`);
}

/** Keeps an absent mode apart from an empty one. */
export function normalizeOptionalModelApiMode(value: string | null | undefined): '' | ModelApiMode | undefined {
  if (value === undefined || value === null) return undefined;
  if (value !== '' && value.trim() === '') throw new Error('invalid-model-api-mode:whitespace');
  return normalizeModelApiMode(value);
}

/** Reads the stored `apiMode` of a saved model. */
export function normalizeLibraryApiModeField(value: unknown): ApiModeField {
  if (value === undefined || value === null) return { present: false };
  if (typeof value !== 'string') throw new Error(`invalid-library-api-mode-type:${typeof value}`);
  return { present: true, value: normalizeOptionalModelApiMode(value) };
}

/** Throws for an API mode that the engine doesn't know. */
export function normalizedModelRouteIdentity(route: ModelRoute): ModelRouteIdentity {
  return {
    provider: route.provider.trim().toLowerCase(),
    model: route.model.trim(),
    baseUrl: normalizeModelBaseUrl(route.baseUrl),
    apiMode: normalizeModelApiMode(route.apiMode),
  };
}

export function modelRouteIdentityMatches(one: ModelRoute, other: ModelRoute): boolean {
  const a = normalizedModelRouteIdentity(one);
  const b = normalizedModelRouteIdentity(other);
  return a.provider === b.provider && a.model === b.model && a.baseUrl === b.baseUrl && a.apiMode === b.apiMode;
}

/** The same, whatever the API modes. */
export function isSameModelAndEndpoint(one: ModelRoute, other: ModelRoute): boolean {
  return modelRouteIdentityMatches({ ...one, apiMode: '' }, { ...other, apiMode: '' });
}

export function isApiMode(value: unknown): value is ModelApiMode {
  return MODEL_API_MODES.includes(value as ModelApiMode);
}
