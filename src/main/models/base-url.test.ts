/*
 * Pins down which addresses a provider's key may go to. Each row names a provider, an address and
 * either null for a permitted pair or a piece of the expected refusal.
 */
import { expect, test } from 'vitest';
import { QUORVEL_NEWAPI_BASE_URL_DEFAULT as RELAY } from '../../shared/cloud-service.ts';
import { validateModelRouteBaseUrl } from './base-url.ts';

/**
 * Both names become the slug my-box. The blank base_url makes the search pass over the first row
 * and go on to the keyed entry, whose api counts; the bare string must not break the reading.
 */
const config = {
  custom_providers: [{ name: 'My  Box', base_url: ' ' }, 'noise'],
  providers: { 'my box': { api: 'https://box.example:443/v1' } },
};

// For openai the path is free but the port is not. The default port 443 drops out when an address
// is parsed, so box.example matches with and without it.
test.each([
  ['openai', '', null],
  ['', 'https://a.example', 'base_url requires an explicit provider'],
  ['Custom', 'anything', null],
  ['openai', 'https://api.openai.com/other', null],
  ['openai', 'https://api.openai.com:8443/v1', 'is not allowed for provider openai'],
  ['openai', 'not a url', 'is not allowed for provider openai'],
  ['kimi', 'https://api.moonshot.cn/v1', null],
  ['kimi', 'https://api.minimaxi.com/v1', 'cannot be proven safe for provider kimi'],
  ['minimax-cn', 'https://api.minimax.io/v1', 'is not allowed for provider minimax-cn'],
  ['deepseek', `${RELAY}/`, null],
  ['deepseek', `${RELAY}?a=1`, 'is not allowed for provider deepseek'],
  ['deepseek', RELAY.replace('https', 'http'), 'is not allowed for provider deepseek'],
  ['ollama', 'http://10.1.2.3:5000/v1', null],
  ['ollama', 'https://[fd12::1]/v1', null],
  ['ollama', 'http://10.evil.example/v1', 'is not allowed for provider ollama'],
  ['custom:My Box', 'https://box.example/else', null],
  ['custom:My Box', 'https://evil.example', 'is not allowed for named provider custom:My Box'],
  ['custom:other', 'https://box.example', 'cannot be proven safe for provider custom:other'],
])('whether the key of %j may go to %j', (provider, url, refusal) => {
  const answer = validateModelRouteBaseUrl(provider, url, config);
  if (refusal === null) expect(answer).toBeNull();
  else expect(answer).toContain(refusal);
});
