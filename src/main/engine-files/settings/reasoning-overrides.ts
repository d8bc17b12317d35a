import { canonicalizeReasoningEffort, type ReasoningLevel } from '../../../shared/chat/reasoning-effort.ts';
import { isMapping, valueAt } from '../../shared-files/index.ts';
import { readConfigDocument } from './config-file.ts';

/** How hard a model thinks, where the profile says so for that model alone. */
interface ReasoningOverride {
  model: string;
  level: ReasoningLevel;
}

/** The profile's `agent.reasoning_overrides`, in the order of the file. */
export const getReasoningOverrides = (profile?: string | null): ReasoningOverride[] =>
  reasoningOverridesOf(valueAt(readConfigDocument(profile), ['agent', 'reasoning_overrides']));

/** From the value of that key, wherever it was read. */
export function reasoningOverridesOf(overrides: unknown): ReasoningOverride[] {
  const entries = isMapping(overrides) ? Object.entries(overrides) : [];
  // A bare "off" arrives as a boolean.
  return entries.flatMap(([model, value]) =>
    model && value !== null && value !== '' ? [{ model, level: canonicalizeReasoningEffort(String(value)) }] : [],
  );
}

/** The override for a model; "glm-4-6" also finds "glm-4.6". */
export function reasoningOverrideForModel(
  overrides: readonly ReasoningOverride[],
  model: string,
): ReasoningOverride | undefined {
  const wanted = model.trim().toLowerCase();
  if (!wanted) return undefined;
  const loose = (name: string) => name.trim().toLowerCase().replaceAll('.', '-');
  return (
    overrides.find((override) => override.model.toLowerCase() === wanted) ??
    overrides.find((override) => loose(override.model) === loose(wanted))
  );
}
