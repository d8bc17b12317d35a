/**
 * Provides the English texts for setting up model providers: keys, subscription sign-ins, custom
 * servers and the default model. The texts under model keep two saves apart, that of the default
 * model and that of the model library, because one can succeed while the other fails; each tells
 * the user which half stands and that the entries are kept. Two of them quote the button “Done”,
 * so a new label for it must be carried over here by hand. The groups under sources differ in
 * shape: managed has account and models, whereas byok and custom have edit, so code can't read the
 * same keys from all three.
 */
export const providersEn = {
  title: 'Providers',
  subtitle: 'Configure LLM providers, API keys and credential pools',
  checkKey: 'Check the key',
  keyHint: 'Stored as {{envVar}}',
  waitingKeyHint: 'Saved with this server, and sent to no other. Leave it blank if the server asks for none.',
  modelHint: 'The model that new chats begin with',
  loadFailed: 'Could not read the model settings.',
  poolLoadFailed: 'Could not read the credential pool.',
  unusedKey: {
    accountPays: 'Your account pays for the default model ({{model}}). This key isn’t used.',
    use: 'Use this key',
  },
  missing: {
    provider: 'Choose a provider',
    baseUrl: 'Enter the server’s address, beginning with http:// or https://',
    model: 'Enter a model, or choose one from the list',
  },
  model: {
    defaultUnconfirmed:
      'The model library was saved, but the current default model could not be confirmed. Your entries are kept; try confirming again shortly.',
    librarySaveFailed:
      'The default model was applied, but the model library could not be saved. Your entries are kept; press “Done” to save the library again.',
    selectionChanged:
      'The default model was changed elsewhere. Your entries are kept; check them and press “Done” again. The running model was not switched.',
  },
  sources: {
    managed: {
      title: 'Managed service',
      hint: 'Check your Quorvel account, balance and available models. These groups show how a provider is set up, not which route is in use.',
      account: 'Account',
      models: 'Model library',
    },
    byok: {
      title: 'Your own keys and subscriptions',
      hint: 'Manage provider keys, credentials and subscription sign-ins. To choose a provider, select it in the model editor.',
      edit: 'Edit provider',
    },
    custom: {
      title: 'Custom and local connections',
      hint: 'In the model editor, choose Local / Others, then enter an address or pick a preset. Opening the editor changes nothing.',
      edit: 'Edit connection',
    },
  },
  oauth: {
    sectionTitle: 'Subscriptions and OAuth plans',
    sectionHint: 'Sign in with a provider subscription instead of an API key. You authorize it in your browser.',
    signIn: 'Sign in',
    runningHint: 'Follow the steps below to finish signing in.',
    successHint: 'Signed in. You can now choose this provider.',
    failed: 'Sign-in failed.',
    codexDesc: 'Use your ChatGPT Codex plan',
    xaiDesc: 'Use your xAI Grok subscription',
    qwenDesc: 'Use your Qwen subscription',
    geminiDesc: 'Use your Google AI Pro / Gemini plan',
    minimaxDesc: 'Use your MiniMax subscription',
    vuskDesc: 'Sign in with your Vusk Portal subscription',
  },
};
