/*
 * Writes a `config.yaml` into a test home and follows its `agent.reasoning_overrides` to the level
 * found for one model name.
 */
import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { getReasoningOverrides, reasoningOverrideForModel } from './reasoning-overrides.ts';

const home = useTestHome();

test('each model thinks as hard as the profile says', () => {
  home.write(
    'config.yaml',
    `agent: # mine
  reasoning_overrides:
    deepseek-v4-pro: max
    'glm-4.6': low  # cheap
    "qwen3:8b": off
    x: {}
`,
  );
  const level = (model: string) => reasoningOverrideForModel(getReasoningOverrides(), model)?.level;
  // ' GLM-4-6' matches once trimmed, lowercased and with dots read as dashes; a bare `off` arrives
  // as false and still gives 'none'.
  expect(['deepseek-v4-pro', ' GLM-4-6', 'qwen3:8b', 'x', 'y', ''].map(level)).toEqual([
    'xhigh',
    'low',
    'none',
    'auto',
    undefined,
    undefined,
  ]);
  home.write('config.yaml', 'agent: [');
  expect(getReasoningOverrides()).toEqual([]);
});
