/*
 * Takes one task through reading defaults, routing and reset against a real `config.yaml` in a
 * test home, checking that neighbouring settings survive.
 */
import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { getAuxiliaryConfig, resetAuxiliaryToAuto, setAuxiliaryTask } from './auxiliary-tasks.ts';

const home = useTestHome();
const vision = () => getAuxiliaryConfig()[0];

test('a task is routed and reset, also in braces, and its other settings stay', () => {
  expect(vision()).toEqual({ task: 'vision', provider: 'auto', model: '', baseUrl: '', reasoningEffort: 'auto' });
  // Braces with a comment behind them show that edits keep the file's own style.
  home.write('config.yaml', 'auxiliary: {vision: {reasoning_effort: max}} # c\n');
  setAuxiliaryTask('vision', { provider: 'custom', model: 'a"b\\c' });
  expect(vision()).toMatchObject({ provider: 'custom', model: 'a"b\\c', reasoningEffort: 'xhigh' });
  resetAuxiliaryToAuto();
  expect(vision()).toMatchObject({ provider: 'auto', model: '', reasoningEffort: 'xhigh' });
  // The reset writes every slot, so `curator` now stands inside the braces, before the comment.
  expect(home.read('config.yaml')).toMatch(/curator: .*} # c\n$/);
  expect(() => setAuxiliaryTask('other', {})).toThrow('unknown auxiliary task: other');
});
