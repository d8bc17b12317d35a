/*
 * Works out from an option's flags and address where its model is served, and turns that into text
 * for the picker. `pickerSource` does the sorting, `sourceName` picks a translation key, and
 * `sourceLabel` joins name, endpoint, protocol and, if needed, a number.
 */
import { isApiMode, type ModelApiMode } from '../../../../shared/models/model-route.ts';
import { vendorLabelKey } from '../../../providers/index.ts';
import type { ModelOption } from '../model-groups.ts';

/** Where a choice's endpoint lies, and how it is spoken to. */
interface PickerSource {
  kind: 'managed' | 'local' | 'custom' | 'unknown';
  /** Host and port. */
  endpoint: string;
  mode: ModelApiMode | '';
}

const PROTOCOLS: Record<ModelApiMode, string> = {
  chat_completions: 'chat.modelProtocol.openai',
  codex_responses: 'chat.modelProtocol.responses',
  anthropic_messages: 'chat.modelProtocol.anthropic',
  bedrock_converse: 'chat.modelProtocol.bedrock',
  codex_app_server: 'chat.modelProtocol.codexApp',
};

const NEARBY = /^(?:localhost|\[::1?\]|0\.0\.0\.0|(?:127\.\d+|10\.\d+|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d+\.\d+)$/;

export function pickerSource(option: ModelOption): PickerSource {
  // The scheme is tested first because `localhost:8080` would parse too, with `localhost:` as its
  // scheme and no host.
  const url = /^\s*https?:/i.test(option.baseUrl) ? URL.parse(option.baseUrl) : null;
  const endpoint = url?.host ?? '';
  const mode = isApiMode(option.apiMode) ? option.apiMode : '';
  // Comes before the managed case, so an option with both flags counts as unknown.
  if (option.managedSourceUnverified) return { kind: 'unknown', endpoint, mode };
  if (option.managedCatalogCurrent) return { kind: 'managed', endpoint: '', mode };
  if (!url) return { kind: 'unknown', endpoint, mode };
  return { kind: NEARBY.test(url.hostname) ? 'local' : 'custom', endpoint, mode };
}

/** Whose service it is. */
export const sourceName = ({ provider }: ModelOption, kind: PickerSource['kind']): string =>
  (kind === 'custom' && vendorLabelKey(provider)) || `chat.modelSource.${kind}`;

/** Tells choices of the same name apart; those that differ in nothing that shows get a number. */
export function sourceLabel(option: ModelOption, options: readonly ModelOption[], t: (key: string) => string): string {
  const { kind, endpoint, mode } = pickerSource(option);
  if (kind === 'managed') return t(sourceName(option, kind));
  const twins = options.filter((other) => {
    const source = other.model === option.model ? pickerSource(other) : undefined;
    return source?.kind === kind && source.endpoint === endpoint && source.mode === mode;
  });
  // `indexOf` goes by identity: an option that isn't itself in `options` gives 0, which is
  // filtered out like false.
  const position = twins.length > 1 && twins.indexOf(option) + 1;
  return [t(sourceName(option, kind)), endpoint, mode && t(PROTOCOLS[mode]), position].filter(Boolean).join(' · ');
}
