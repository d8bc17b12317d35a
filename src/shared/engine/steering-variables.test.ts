import { expect, test } from 'vitest';
import { isSteeringVariable } from './steering-variables.ts';

test('a variable for programs or addresses is told from a secret of the same sound', () => {
  const steering =
    'PATH Path LD_PRELOAD PYTHONPATH NODE_OPTIONS https_proxy NO_PROXY OPENAI_BASE_URL GLM_BASE_URL OPENAI_API_BASE ' +
    'OLLAMA_CLOUD_BASE_URL CUSTOM_BASE_URL HF_ENDPOINT OSTREL_HOME QUORVEL_IDENTITY_URL WEIXIN_ALLOWED_USERS BASH_ENV';
  const others = 'BOX_KB_TOKEN BOX_PATH KB_BASE_URL OPENAI_API_KEY PROXY_TOKEN MY_NODE_ID LDAP_PASSWORD HOMEPAGE_KEY';
  expect(steering.split(' ').filter((name) => !isSteeringVariable(name))).toEqual([]);
  expect(others.split(' ').filter(isSteeringVariable)).toEqual([]);
});
