export const diagnoseEn = {
  title: 'Configuration health',
  description:
    'Checks the desktop configuration (environment variables, config.yaml, models) for inconsistencies that often make chat fail, and offers a one-click fix where that is safe.',
  rerun: 'Check again',
  loading: 'Checking configuration…',
  lastKnownReport: 'These findings come from the last successful check and have not been verified this time.',
  allGood: 'No problems found. Your configuration looks consistent.',
  errors: {
    load: 'Could not read the configuration health',
    rerun: 'Could not check the configuration health again',
    readback: 'The fix request returned, but a new check could not confirm the result',
    fix: 'The fix request failed',
  },
  banner: {
    lead: 'Configuration problems found:',
    errors: '{{count}} errors',
    errors_one: '{{count}} error',
    warnings: '{{count}} warnings',
    warnings_one: '{{count}} warning',
    infos: '{{count}} notes',
    infos_one: '{{count}} note',
    showDetails: 'Show details',
  },
  apiKeyBanner: {
    lead: 'API Server Key is not set — chat will fail.',
    setNow: 'Set now',
  },
  apiKeyModal: {
    title: 'Set API Server Key',
    description:
      'The engine’s gateway needs API_SERVER_KEY to authenticate requests. Set it now to enable chat. If the key is kept in a password vault (KeePassXC, Bitwarden or the like) that secrets.provider points to, you can ignore this warning: the provider supplies the key.',
    label: 'API Server Key',
    placeholder: 'sk-… or any key',
    autoGenerate: 'Generate',
    hint: 'Paste a key of your own, or generate a random UUID.',
  },
  fix: {
    apply: 'Fix',
    running: 'Fixing…',
    success: 'Fix applied.',
    failure: 'Fix failed.',
  },
};
