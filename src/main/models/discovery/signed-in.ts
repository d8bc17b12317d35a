/*
 * Gets a signed-in provider's models by running the engine's own command, and falls back to the
 * built-in catalogue when that fails or names none.
 */
import { MODEL_PROVIDER_CATALOG } from '../../../shared/models/provider-catalog.ts';
import { textsOf } from '../../../shared/record.ts';
import { profileArgs, runEngineCommand } from '../../engine-files/index.ts';
import { parseJson } from '../../shared-files/index.ts';

/** The models of one of the providers that the engine signs in to. */
export async function discoverOAuthModels(provider: string, profile: string): Promise<string[]> {
  const { ok, output } = await runEngineCommand([...profileArgs(profile), 'auth', 'models', provider], {
    timeoutMs: 20_000,
  });
  // Parsing just the last line keeps whatever the command printed before it out of the list.
  const listed = ok ? parseJson(output.trim().split('\n').at(-1)) : undefined;
  const live = textsOf(listed).filter(Boolean);
  if (live.length > 0) return [...new Set(live)].sort();
  return [...(MODEL_PROVIDER_CATALOG.find(({ id }) => id === provider)?.signIn?.models ?? [])];
}
