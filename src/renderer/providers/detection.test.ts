/*
 * Checks the guess from an address to a provider, including half-typed, private and misleading
 * addresses.
 */
import { expect, test } from 'vitest';
import { detectProviderFromUrl } from './detection.ts';

test.each([
  [' HTTPS://OpenRouter.ai/api/v1 ', 'openrouter'],
  ['https://eu.openrouter.ai/v1', null],
  ['https://api.openai.com.example/v1', null],
  ['https://api.minimax.com/v1', 'minimax'],
  ['api.minimaxi.com', 'minimax-cn'],
  ['https://dashscope.aliyuncs.com/compatible-mode/v1', 'dashscope'],
  ['https://open.bigmodel.cn/api/paas/v4', 'zhipu'],
  ['https://api.moonshot.cn/v1/', 'kimi'],
  ['https://open.bigmodel.cn/api/coding/paas/v4', 'custom'],
  ['https://api.aimlapi.com/v1', 'custom'],
  ['https://dashscope-intl.aliyuncs.com/compatible-mode/v1', 'alibaba'],
  ['http://192.168.1.4:1234/v1', 'lmstudio'],
  ['http://models.example:12345', null],
  ['http://models.example:8000', 'custom'],
  ['172.16.0.9/v1', 'custom'],
  ['172.32.0.9/v1', null],
  ['http://[::1]:9/v1', 'custom'],
  ['http://studio.local', 'custom'],
  ['', null],
])('the provider behind "%s" is %s', (url, provider) => expect(detectProviderFromUrl(url)).toBe(provider));
