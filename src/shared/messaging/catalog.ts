/** The messaging platforms: the one table for the page, the main process and the engine. */

export interface PlatformVariable {
  /** Its name in `.env`. */
  key: string;
  /**
   * The short label of the value, such as "Bot token".
   */
  prompt: string;
  /**
   * Tells where the value is found or what form it has. `allowed` puts this sentence together, and
   * `legacy` gives the same one to all its variables.
   */
  description: string;
  /**
   * True only for variables made with `required`. A platform counts as configured once all of
   * these are set, so marking one more as required turns a working setup without it into an
   * unfinished one.
   */
  required: boolean;
  /**
   * True for variables made with `advanced` or `legacy`. It is never true together with
   * `required`, since both come from the same kind; an optional variable has both false.
   */
  advanced: boolean;
  /** Once stored, it never comes back to the page. */
  is_password: boolean;
}

/**
 * One entry of the catalog, built by `platform`. It holds only what is fixed about a platform;
 * what is stored or running is in the `MessagingPlatform` record.
 */
interface PlatformDefinition {
  /**
   * The key for lookups here. It is repeated as plain text in `API_SERVER`, `isMessenger` and
   * `CHINA_MESSAGING_PLATFORM_IDS`, so a renamed id has to change there too.
   */
  id: string;
  name: string;
  description: string;
  /** While this variable is set the engine counts the platform as on, unless `config.yaml` says otherwise. */
  credential?: string;
  /**
   * Their order matters: `platform` takes the first as the credential. The list may be empty, as
   * for Yuanbao.
   */
  variables: PlatformVariable[];
}

/** A proxy's address may hold a password. */
const SECRET = /_(TOKEN|SECRET|PASSWORD|KEY|PROXY)$/;

/**
 * Takes the kind first and the variable's own words second, so that the table below can name the
 * kind as a function. Whether a value is secret is read off the end of its key: TELEGRAM_BOT_TOKEN
 * ends in _TOKEN and is a password, as is TELEGRAM_PROXY, while TELEGRAM_ALLOWED_USERS is not. A
 * new secret therefore needs a key with one of the endings in `SECRET`, or its value is treated as
 * one that the page may show.
 */
const variable =
  (kind: 'required' | 'optional' | 'advanced') =>
  (key: string, prompt: string, description: string): PlatformVariable => ({
    key,
    prompt,
    description,
    required: kind === 'required',
    advanced: kind === 'advanced',
    is_password: SECRET.test(key),
  });
/**
 * The names must stand in the same order as the kinds, because they are matched by position. All
 * three give a `PlatformVariable` and differ only in the two flags.
 */
const [required, optional, advanced] = [variable('required'), variable('optional'), variable('advanced')];
/**
 * Keeps an old key known to the catalog, so that `getMessagingPlatformEnvKeys` still lists it. It
 * counts as advanced, never as required, and the secret endings apply to it as well:
 * WHATSAPP_API_TOKEN is a password, WHATSAPP_API_URL is not.
 */
const legacy = (key: string, prompt: string) => advanced(key, prompt, 'A setting of earlier desktop versions');
/**
 * The list of people who may write to the bot. The key has to end in _ALLOWED_USERS: by that
 * ending `allowList` finds the variable and `settingText` knows that the value is a list. `who`
 * begins the description, so "User IDs that" becomes "User IDs that may use the bot, separated by
 * commas".
 */
const allowed = (key: string, who = 'Users who') =>
  optional(key, 'Allowed users', `${who} may use the bot, separated by commas`);

/** The first variable is the credential. */
function platform(id: string, name: string, description: string, ...variables: PlatformVariable[]): PlatformDefinition {
  // For Slack this gives SLACK_BOT_TOKEN, for WhatsApp the switch WHATSAPP_ENABLED, so a
  // credential need not be a secret. Without variables, as for Yuanbao, `credential` is undefined
  // and no variable turns the platform on.
  return { id, name, description, credential: variables[0]?.key, variables };
}

/**
 * Within an entry, put a new variable after the first one unless it is to become the credential;
 * that is why Home Assistant lists HASS_TOKEN before HASS_URL, and Twilio's auth token comes
 * before its Account SID. Ids must be unique, since a lookup stops at the first match and would
 * never reach a second entry with the same id. Keys are the names in `.env`, so changing one
 * leaves the value stored under the old name unread, unless that stays as a `legacy` variable. The
 * array is readonly to the compiler only and isn't frozen at run time.
 */
export const MESSAGING_PLATFORM_CATALOG: readonly PlatformDefinition[] = [
  platform(
    'telegram',
    'Telegram',
    'Run Quorvel in Telegram chats, groups and topics.',
    required(
      'TELEGRAM_BOT_TOKEN',
      'Bot token',
      '@BotFather in Telegram gives it when you make the bot, such as 123456:ABC-DEF',
    ),
    allowed('TELEGRAM_ALLOWED_USERS', 'User IDs that'),
    advanced(
      'TELEGRAM_PROXY',
      'Proxy address',
      'Only if Telegram can’t be reached directly, for example http://127.0.0.1:7890 or socks5://127.0.0.1:1080',
    ),
  ),
  platform(
    'discord',
    'Discord',
    'Connect Quorvel to Discord messages, channels and threads.',
    required('DISCORD_BOT_TOKEN', 'Bot token', 'In Discord’s developer portal, on the application’s page “Bot”'),
    allowed('DISCORD_ALLOWED_USERS', 'User IDs that'),
    advanced(
      'DISCORD_REPLY_TO_MODE',
      'Reply mode',
      'How answers refer to your message in Discord, as a mode that the engine knows. Empty is its usual way',
    ),
    legacy('DISCORD_ALLOWED_CHANNELS', 'Allowed channels'),
  ),
  platform(
    'slack',
    'Slack',
    'Use Quorvel in Slack through Socket Mode.',
    required('SLACK_BOT_TOKEN', 'Bot token', 'Begins with xoxb-'),
    required('SLACK_APP_TOKEN', 'App token', 'Begins with xapp-'),
  ),
  platform(
    'mattermost',
    'Mattermost',
    'Connect Quorvel to Mattermost channels and messages.',
    required('MATTERMOST_TOKEN', 'Bot token', 'In Mattermost, under Integrations, Bot Accounts'),
    required(
      'MATTERMOST_URL',
      'Server address',
      'Where Mattermost opens in the browser, for example https://chat.example.org',
    ),
    allowed('MATTERMOST_ALLOWED_USERS'),
  ),
  platform(
    'matrix',
    'Matrix',
    'Use Quorvel in Matrix rooms and direct messages.',
    required(
      'MATRIX_ACCESS_TOKEN',
      'Access token',
      'The bot’s own; its Matrix client shows it in the settings, under Help',
    ),
    required(
      'MATRIX_HOMESERVER',
      'Homeserver',
      'The server of the bot’s Matrix account, for example https://matrix.example.org',
    ),
    optional('MATRIX_USER_ID', 'User ID', 'For example @bot:example.org'),
    allowed('MATRIX_ALLOWED_USERS'),
  ),
  platform(
    'whatsapp',
    'WhatsApp',
    'Use Quorvel through the built-in WhatsApp bridge.',
    required('WHATSAPP_ENABLED', 'Use the bridge', 'true or false'),
    optional(
      'WHATSAPP_MODE',
      'Mode',
      'How the bridge uses WhatsApp, as a mode that the engine knows. Empty is its usual way',
    ),
    allowed('WHATSAPP_ALLOWED_USERS'),
    legacy('WHATSAPP_API_URL', 'API address'),
    legacy('WHATSAPP_API_TOKEN', 'API token'),
  ),
  platform(
    'signal',
    'Signal',
    'Connect through a signal-cli REST bridge.',
    required('SIGNAL_ACCOUNT', 'Account', 'The phone number that the bridge has registered'),
    required('SIGNAL_HTTP_URL', 'Bridge address', 'For example http://127.0.0.1:8080'),
    allowed('SIGNAL_ALLOWED_USERS'),
    legacy('SIGNAL_PHONE_NUMBER', 'Phone number'),
  ),
  platform(
    'bluebubbles',
    'BlueBubbles',
    'Use Quorvel over iMessage through a BlueBubbles server.',
    required('BLUEBUBBLES_PASSWORD', 'Server password', 'The one that you have set in the BlueBubbles server'),
    required(
      'BLUEBUBBLES_SERVER_URL',
      'Server address',
      'The BlueBubbles server shows it, for example http://192.168.1.20:1234',
    ),
    allowed('BLUEBUBBLES_ALLOWED_USERS', 'iMessage senders who'),
    legacy('BLUEBUBBLES_URL', 'Former server address'),
  ),
  platform(
    'homeassistant',
    'Home Assistant',
    'Control your smart home with Quorvel.',
    required('HASS_TOKEN', 'Access token', 'In Home Assistant, in your profile, under Long-lived access tokens'),
    required('HASS_URL', 'Server address', 'For example http://homeassistant.local:8123'),
  ),
  platform(
    'email',
    'Email',
    'Talk to Quorvel through an IMAP and SMTP mailbox.',
    required(
      'EMAIL_ADDRESS',
      'Address',
      'The mailbox that Quorvel reads and answers from, for example agent@example.org',
    ),
    required(
      'EMAIL_PASSWORD',
      'Password',
      'The mailbox’s password. Many providers want an app password or authorization code instead',
    ),
    required('EMAIL_IMAP_HOST', 'IMAP host', 'For example imap.example.org'),
    required('EMAIL_SMTP_HOST', 'SMTP host', 'For example smtp.example.org'),
    legacy('EMAIL_IMAP_SERVER', 'IMAP server'),
    legacy('EMAIL_SMTP_SERVER', 'SMTP server'),
  ),
  platform(
    'sms',
    'SMS',
    'Send and receive text messages through Twilio.',
    required('TWILIO_AUTH_TOKEN', 'Auth token', 'In the Twilio console, beside the Account SID'),
    required('TWILIO_ACCOUNT_SID', 'Account SID', 'In the Twilio console; begins with AC'),
    legacy('TWILIO_PHONE_NUMBER', 'Phone number'),
    legacy('SMS_PROVIDER', 'Provider'),
  ),
  platform(
    'dingtalk',
    'DingTalk',
    'Connect Quorvel to DingTalk groups.',
    required(
      'DINGTALK_CLIENT_ID',
      'Client ID',
      'On the DingTalk application’s page with its credentials; formerly the AppKey',
    ),
    required('DINGTALK_CLIENT_SECRET', 'Client secret', 'Beside the Client ID; formerly the AppSecret'),
    legacy('DINGTALK_APP_KEY', 'App key'),
    legacy('DINGTALK_APP_SECRET', 'App secret'),
  ),
  platform(
    'feishu',
    'Feishu',
    'Use Quorvel in Feishu or Lark.',
    required('FEISHU_APP_ID', 'App ID', 'On the Feishu application’s page with its credentials; begins with cli_'),
    required('FEISHU_APP_SECRET', 'App secret', 'Beside the App ID'),
    advanced(
      'FEISHU_ENCRYPT_KEY',
      'Encryption key',
      'Only if the Feishu application encrypts its events: the key from that page',
    ),
    advanced(
      'FEISHU_VERIFICATION_TOKEN',
      'Verification token',
      'Only if Feishu sends its events to an address: the token from that page',
    ),
  ),
  platform(
    'wecom',
    'WeCom',
    'A WeCom group bot.',
    required('WECOM_BOT_ID', 'Bot ID', 'WeCom shows it on the bot’s page'),
    required('WECOM_SECRET', 'Secret', 'Beside the Bot ID'),
    legacy('WECOM_CORP_ID', 'Company ID'),
    legacy('WECOM_AGENT_ID', 'Agent ID'),
  ),
  platform(
    'wecom_callback',
    'WeCom (callback)',
    'Two-way WeCom through a callback application.',
    required('WECOM_CALLBACK_CORP_ID', 'Company ID', 'In the WeCom admin console, under My company; begins with ww'),
    required('WECOM_CALLBACK_CORP_SECRET', 'Company secret', 'On the application’s page in the WeCom admin console'),
    required('WECOM_CALLBACK_AGENT_ID', 'Agent ID', 'The application’s number on the same page, for example 1000002'),
    optional(
      'WECOM_CALLBACK_TOKEN',
      'Callback token',
      'The same as in the application’s settings for receiving messages',
    ),
    optional(
      'WECOM_CALLBACK_ENCODING_AES_KEY',
      'Encoding AES key',
      '43 letters and digits, the same as in the application’s settings for receiving messages',
    ),
  ),
  platform(
    'weixin',
    'Weixin',
    'Talk to Quorvel in Weixin.',
    required('WEIXIN_ACCOUNT_ID', 'Account ID', '“Scan to sign in” fills it in'),
    required('WEIXIN_TOKEN', 'Token', '“Scan to sign in” fills it in'),
    advanced('WEIXIN_BASE_URL', 'Service address', '“Scan to sign in” fills it in, with a web address'),
    legacy('WEIXIN_BOT_TOKEN', 'Bot token'),
  ),
  platform(
    'qqbot',
    'QQ Bot',
    'Connect Quorvel to a bot of the QQ open platform.',
    required('QQ_APP_ID', 'App ID', 'On the bot’s page of the QQ open platform; a number'),
    required('QQ_CLIENT_SECRET', 'Client secret', 'On the same page, as AppSecret'),
    allowed('QQ_ALLOWED_USERS'),
  ),
  platform('yuanbao', 'Yuanbao', 'Connect Quorvel to Tencent Yuanbao.'),
  platform(
    'api_server',
    'API server',
    'Offers Quorvel as an OpenAI-compatible HTTP API. The application itself needs it.',
    advanced('API_SERVER_ENABLED', 'Use the API server', 'true. Quorvel itself needs the API server'),
    optional('API_SERVER_KEY', 'API server key', 'The bearer token that the API server asks for'),
    advanced('API_SERVER_PORT', 'Port', 'Leave it empty: Quorvel chooses a free port'),
    advanced(
      'API_SERVER_HOST',
      'Network interface',
      '127.0.0.1 lets only this computer in, 0.0.0.0 everybody on the network',
    ),
    optional('API_SERVER_MODEL_NAME', 'Model name', 'What the API calls the agent'),
  ),
  platform(
    'webhook',
    'Webhook',
    'Receive events from GitHub, GitLab and other sources.',
    required('WEBHOOK_ENABLED', 'Receive webhooks', 'true or false'),
    optional('WEBHOOK_PORT', 'Port', 'A free port from 1024 to 65535, at which the events arrive'),
    optional('WEBHOOK_SECRET', 'Secret', 'The same as in the service that sends the events'),
  ),
];

/**
 * Searches by the exact id, including case, and gives undefined for an unknown one, which callers
 * have to handle.
 */
export const getMessagingPlatformDefinition = (id: string) => MESSAGING_PLATFORM_CATALOG.find((it) => it.id === id);

/**
 * The names in `.env` that belong to a platform, with optional, advanced and legacy ones among
 * them. For "slack" these are SLACK_BOT_TOKEN and SLACK_APP_TOKEN. An unknown id gives an empty
 * set and no error, just as Yuanbao does, so an empty result doesn't tell whether the platform
 * exists.
 */
export const getMessagingPlatformEnvKeys = (id: string) =>
  new Set(getMessagingPlatformDefinition(id)?.variables.map(({ key }) => key));

/** The application chats through it, so it has no "off". */
export const API_SERVER = 'api_server';

/**
 * Ids from the catalog above. They are plain strings, so the compiler doesn't notice one that is
 * misspelled or no longer exists there.
 */
export const CHINA_MESSAGING_PLATFORM_IDS = [
  'weixin',
  'wecom',
  'wecom_callback',
  'dingtalk',
  'feishu',
  'qqbot',
  'yuanbao',
];
/** Where people write, and each stranger gets a pairing code. Programs that call the others have a key. */
export const isMessenger = (id: string) => id !== API_SERVER && id !== 'webhook';

/** What a platform can be given, with the English names. */
export const MESSAGING_TOOLSETS: Readonly<Record<string, string>> = {
  web: 'Web search',
  browser: 'Browser',
  terminal: 'Terminal',
  file: 'Files',
  code_execution: 'Code execution',
  vision: 'Vision',
  image_gen: 'Image generation',
  tts: 'Speech',
  skills: 'Skills',
  memory: 'Memory',
  session_search: 'Search in conversations',
  clarify: 'Clarifying questions',
  cronjob: 'Scheduled tasks',
  todo: 'To-do lists',
  messaging: 'Sending messages',
  kanban: 'Board',
  delegation: 'Delegation',
  moa: 'Mixture of agents',
};

/** These act on the machine for whoever writes to the bot. */
export const HIGH_RISK_TOOLSETS = ['terminal', 'file', 'code_execution', 'browser'];
