import { setGlobalProxyFromEnv } from 'node:http';

/**
 * Keeps requests to this machine's own servers off a company's proxy, which would read their tokens and couldn't
 * answer them. Only matters where the user made Node follow the proxy variables.
 */
export function keepLoopbackDirect(): void {
  const { env } = process;
  if (!env.NODE_USE_ENV_PROXY) return;
  const direct = ['127.0.0.1', 'localhost', env.no_proxy ?? env.NO_PROXY].filter(Boolean).join();
  setGlobalProxyFromEnv({ ...env, no_proxy: direct });
}
