import { PROVIDER_ENV_KEYS, URL_KEY_MAP } from '../models/providers.ts';

/** What loaders, interpreters, shells and certificate checks obey, and who may command the agent. */
const PROGRAMS = new RegExp(
  `^(?:${[
    'PATH|HOME|SHELL|IFS|ENV|BASH_ENV|PERL5(?:LIB|OPT)|RUBY(?:LIB|OPT)|JAVA_TOOL_OPTIONS|_JAVA_OPTIONS',
    'GIT_(?:SSH|SSH_COMMAND|ASKPASS|EXEC_PATH|PROXY_COMMAND)|SSL_CERT_(?:FILE|DIR)|(?:REQUESTS|CURL)_CA_BUNDLE',
    '(?:LD|DYLD|NODE|PIP|UV|NPM_CONFIG|OSTREL|QUORVEL|GATEWAY|API_SERVER)_.*|PYTHON.*',
    '.*_PROXY|.*_ALLOWED_USERS|.*_ALLOW_ALL_USERS',
  ].join('|')})$`,
);

/** The words with which the variables of model providers begin. */
const PROVIDERS = new Set([
  ...Object.keys(PROVIDER_ENV_KEYS).map((id) => id.toUpperCase().replace(/\W/g, '_')),
  ...[...Object.values(PROVIDER_ENV_KEYS), ...URL_KEY_MAP.map(([, key]) => key)].map((key) =>
    key.replace(/_(?:API_KEY|TOKEN)$/, ''),
  ),
  'CUSTOM',
]);

/**
 * Whether a variable of this name steers programs, or says where requests go. Nobody but the user may set it: it reaches
 * the engine and all that the engine starts.
 */
export function isSteeringVariable(name: string): boolean {
  const upper = name.toUpperCase(); // Windows doesn't tell them apart, and proxies are read in either case.
  const [, provider = ''] = /^(.+?)_(?:API_)?(?:BASE|BASE_URL|ENDPOINT|HOST)$/.exec(upper) ?? [];
  return PROGRAMS.test(upper) || PROVIDERS.has(provider);
}
