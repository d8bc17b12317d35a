import { MODEL_PROVIDER_CATALOG } from '../../shared/models/provider-catalog.ts';

/** A provider as the user chooses it. `name` is a key of the texts, or the name itself. */
interface ProviderCard {
  id: string;
  name: string;
}

/** Those that can be chosen; a server of the user's own has words of its own in each place. */
const named = MODEL_PROVIDER_CATALOG.flatMap(({ name, ...row }) =>
  name && row.id !== 'custom' ? { ...row, name } : [],
);
const withChip = named
  .flatMap(({ id, name, chip }) => (chip ? { id, name, chip } : []))
  .sort((a, b) => a.chip - b.chip);

/** The providers that the route editor offers first. */
export const PROVIDER_CARDS: readonly ProviderCard[] = [
  ...withChip.map(({ id, name }) => ({ id, name })),
  { id: 'local', name: 'Local / Others' },
];

/** Subscriptions that the engine can sign in to. */
export const OAUTH_PROVIDERS: readonly (ProviderCard & { desc: string })[] = named.flatMap(({ id, name, signIn }) =>
  signIn?.desc ? { id, name, desc: signIn.desc } : [],
);

/** A provider in this table counts as an OpenAI-compatible one. */
export const OPENAI_COMPATIBLE_BASE_URLS: Readonly<Record<string, string>> = Object.fromEntries(
  named.filter(({ compatible }) => compatible).map(({ id, address = '' }) => [id, address]),
);

/** Every provider that a route can name. */
export const PROVIDERS = {
  options: [
    { value: 'auto', label: 'constants.automatic' },
    ...[...withChip, ...named.filter(({ chip }) => !chip)].map(({ id, name }) => ({ value: id, label: name })),
    { value: 'custom', label: 'constants.customProvider' },
  ],
  labels: Object.fromEntries(named.map(({ id, name }) => [id, name])) as Readonly<Record<string, string>>,
};
