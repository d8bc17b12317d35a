/**
 * Gives the English wording for a configuration health check, from the finding through the
 * explanation to the outcome of a repair. An entry under issues has a message, and may add a
 * detail and a fix; the fix describes the repair before it is made, while the separate fixes group
 * reports how it went, including the cases where nothing had to be done. SECRETS_COMMAND_FAILED
 * has a message alone, so code that reads detail or fix must cope with their absence. The 3
 * seconds and 1 MB under commandFailures are plain text, not slots, so they don't follow a limit
 * that is changed elsewhere.
 */
export const healthEn = {
  unreadable: '{{name}} can’t be read.',
  unreadableAt: '{{name}} can’t be read at line {{line}}.',
  issues: {
    EMPTY_API_SERVER_KEY: {
      message: 'No API server key is set.',
      detail: 'Chats through the gateway will fail until API_SERVER_KEY has a value in .env.',
    },
    API_SERVER_KEY_NON_CANONICAL: {
      message: 'API_SERVER_KEY is in config.yaml, not in .env.',
      detail:
        'The engine looks for this key in .env only. Auto-fix copies it there (the original entry is left alone).',
      fix: 'Copy API_SERVER_KEY into .env.',
    },
    MODEL_KEY_MISSING: {
      message:
        'Active model uses {{provider}} but {{expectedKey}} is not set in .env (and no credentials in auth.json).',
      detail:
        'Chat will fail with an upstream auth error until the key is configured. Add it under Providers, sign in via the OAuth flow, or switch to a model whose credentials are already set.',
    },
    UI_RUNTIME_ENVKEY_MISMATCH: {
      message: '{{to}} is empty but {{from}} has a value — likely saved under the wrong name.',
      detail:
        "Your active model's base URL ({{baseUrl}}) expects {{to}}, but only {{from}} is populated. Auto-fix copies the value across (the original entry is left alone).",
      fix: 'Copy {{from}} → {{to}} in .env.',
    },
    NON_ASCII_CREDENTIAL: {
      message: 'There are characters in {{keys}} that no key can hold.',
      detail: 'Invisible or full-width characters often come along when a key is pasted. The provider will refuse it.',
      fix: 'Remove them from {{keys}} in .env.',
    },
    INTRANET_RECOVERY_REQUIRED: {
      message: 'The appliance is switched off: one of its changes was interrupted.',
      detail:
        'The files were edited afterwards, so the change can be neither finished nor undone. Check config.yaml and .env, then move the file named here away and open the appliance’s settings.',
    },
    SECRETS_COMMAND_FAILED: { message: 'secrets.command in config.yaml gave no keys.' },
  },
  commandFailures: {
    'not-a-list': 'Write it as a list of words: the program first, then its arguments.',
    'not-started': 'The program could not be started. Check its name and path.',
    timeout: 'It did not end within 3 seconds.',
    'too-much-output': 'It printed more than 1 MB.',
    failed: 'It ended with an error. Run it in a terminal to see why.',
  },
  fixes: {
    none: 'There is no automatic fix for {{code}}.',
    nothingToMigrate: 'Nothing to migrate.',
    hasServerKey: '.env already has API_SERVER_KEY.',
    copiedServerKey: 'Copied API_SERVER_KEY into .env.',
    missingContext: 'Missing fix context (from/to env keys).',
    nothingToCopy: '{{from}} is empty — nothing to copy.',
    alreadyPopulated: '{{to}} already populated — no copy needed.',
    copied: 'Copied {{from}} → {{to}}.',
    noKeys: 'No keys to clean.',
    nothingToClean: 'Nothing to clean.',
    cleaned: 'Cleaned: {{keys}}.',
  },
};
