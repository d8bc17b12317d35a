/*
 * Checks that `joined` sets no blank between Chinese characters or after their stops, sets one
 * beside Latin words, and skips empty texts.
 */
import { expect, test } from 'vitest';
import { joined } from './joined.ts';

test.each([
  [['未保存。', '请重试。'], '未保存。请重试。'],
  [['无法启动网关。', '/tmp/gateway.log'], '无法启动网关。/tmp/gateway.log'],
  [['默认', '档案'], '默认档案'],
  [['默认', 'agent'], '默认 agent'],
  [['Not saved.', '', undefined, 'Try again.'], 'Not saved. Try again.'],
  [[false, 'Not saved.'] as const, 'Not saved.'],
])('%j reads %s', (texts, whole) => {
  expect(joined(...texts)).toBe(whole);
});
