export const gatewayVariablesZh = {
  TELEGRAM_BOT_TOKEN: {
    prompt: '机器人 Token',
    description: 'Telegram 的 @BotFather 在创建机器人时给出，形如 123456:ABC-DEF',
  },
  TELEGRAM_ALLOWED_USERS: {
    prompt: '允许的 Telegram 用户',
    description: '允许使用机器人的 Telegram 用户 ID,逗号分隔',
  },
  TELEGRAM_PROXY: {
    prompt: '代理地址',
    description: '仅在无法直接访问 Telegram 时填写，例如 http://127.0.0.1:7890 或 socks5://127.0.0.1:1080',
  },
  DISCORD_BOT_TOKEN: {
    prompt: '机器人 Token',
    description: '在 Discord 开发者平台中，应用的“Bot”页面可以找到',
  },
  DISCORD_ALLOWED_USERS: {
    prompt: '允许的 Discord 用户',
    description: '允许使用机器人的 Discord 用户 ID,逗号分隔',
  },
  DISCORD_ALLOWED_CHANNELS: {
    prompt: '允许的频道',
    description: 'Discord 频道的旧版允许列表',
  },
  DISCORD_REPLY_TO_MODE: {
    prompt: '回复模式',
    description: '回答在 Discord 中如何引用你的消息，填写引擎支持的模式；留空则使用引擎的默认方式',
  },
  SLACK_BOT_TOKEN: {
    prompt: '机器人 Token',
    description: 'Slack 的机器人 Token（xoxb-）',
  },
  SLACK_APP_TOKEN: {
    prompt: '应用 Token',
    description: 'Slack 的应用 Token（xapp-）',
  },
  MATTERMOST_URL: {
    prompt: '服务器地址',
    description: '浏览器中 Mattermost 的地址，例如 https://chat.example.org',
  },
  MATTERMOST_TOKEN: {
    prompt: 'Token',
    description: '在 Mattermost 的“集成”中，“机器人账号”页面可以创建',
  },
  MATTERMOST_ALLOWED_USERS: {
    prompt: '允许的 Mattermost 用户',
    description: '允许使用机器人的 Mattermost 用户,逗号分隔',
  },
  MATRIX_HOMESERVER: {
    prompt: '主服务器地址',
    description: '机器人的 Matrix 账号所在的服务器，例如 https://matrix.example.org',
  },
  MATRIX_ACCESS_TOKEN: {
    prompt: '访问 Token',
    description: '机器人账号的访问 Token，可在其 Matrix 客户端的设置中，“帮助”页面查看',
  },
  MATRIX_USER_ID: {
    prompt: '用户 ID',
    description: 'Matrix 的用户 ID，例如 @bot:example.org',
  },
  MATRIX_ALLOWED_USERS: {
    prompt: '允许的 Matrix 用户',
    description: '允许使用机器人的 Matrix 用户,逗号分隔',
  },
  SIGNAL_HTTP_URL: {
    prompt: '桥接地址',
    description: 'Signal 的桥接地址，例如 http://127.0.0.1:8080',
  },
  SIGNAL_ACCOUNT: {
    prompt: '账号',
    description: '在 Signal 桥接中注册的手机号',
  },
  SIGNAL_ALLOWED_USERS: {
    prompt: '允许的 Signal 用户',
    description: '允许使用机器人的 Signal 用户,逗号分隔',
  },
  SIGNAL_PHONE_NUMBER: {
    prompt: '手机号',
    description: '旧版桌面端 Signal 手机号设置',
  },
  WHATSAPP_ENABLED: {
    prompt: '启用 WhatsApp',
    description: '是否启用 WhatsApp 接入：true 或 false',
  },
  WHATSAPP_MODE: {
    prompt: '运行模式',
    description: 'WhatsApp 桥接的运行方式，填写引擎支持的模式；留空则使用引擎的默认方式',
  },
  WHATSAPP_ALLOWED_USERS: {
    prompt: '允许的 WhatsApp 用户',
    description: '允许使用机器人的 WhatsApp 用户,逗号分隔',
  },
  WHATSAPP_API_URL: {
    prompt: 'API 地址',
    description: '旧版桌面端 WhatsApp API 地址设置',
  },
  WHATSAPP_API_TOKEN: {
    prompt: 'API Token',
    description: '旧版桌面端 WhatsApp API Token 设置',
  },
  BLUEBUBBLES_SERVER_URL: {
    prompt: '服务器地址',
    description: 'BlueBubbles 服务器上显示的地址，例如 http://192.168.1.20:1234',
  },
  BLUEBUBBLES_PASSWORD: {
    prompt: '密码',
    description: '你在 BlueBubbles 服务器中设置的密码',
  },
  BLUEBUBBLES_ALLOWED_USERS: {
    prompt: '允许的 iMessage 用户',
    description: '允许使用机器人的 iMessage 发件人,逗号分隔',
  },
  BLUEBUBBLES_URL: {
    prompt: '旧服务器地址',
    description: '旧版桌面端 BlueBubbles 服务器地址设置',
  },
  HASS_URL: {
    prompt: '服务器地址',
    description: 'Home Assistant 的服务器地址，例如 http://homeassistant.local:8123',
  },
  HASS_TOKEN: {
    prompt: 'Token',
    description: '在 Home Assistant 的个人资料中，“长期访问令牌”处可以创建',
  },
  EMAIL_ADDRESS: {
    prompt: '邮箱地址',
    description: 'Quorvel 收发邮件所用的邮箱地址，例如 agent@example.com',
  },
  EMAIL_PASSWORD: {
    prompt: '密码',
    description: '邮箱的密码。许多邮箱服务商要求改用授权码或应用专用密码',
  },
  EMAIL_IMAP_HOST: {
    prompt: 'IMAP 主机',
    description: '邮箱的 IMAP 主机，例如 imap.example.com',
  },
  EMAIL_SMTP_HOST: {
    prompt: 'SMTP 主机',
    description: '邮箱的 SMTP 主机，例如 smtp.example.com',
  },
  EMAIL_IMAP_SERVER: {
    prompt: 'IMAP 服务器',
    description: '旧版桌面端邮箱 IMAP 服务器设置',
  },
  EMAIL_SMTP_SERVER: {
    prompt: 'SMTP 服务器',
    description: '旧版桌面端邮箱 SMTP 服务器设置',
  },
  TWILIO_ACCOUNT_SID: {
    prompt: 'Account SID',
    description: '在 Twilio 控制台中查看，以 AC 开头',
  },
  TWILIO_AUTH_TOKEN: {
    prompt: 'Auth Token',
    description: '在 Twilio 控制台中，位于 Account SID 旁边',
  },
  TWILIO_PHONE_NUMBER: {
    prompt: '手机号',
    description: '旧版桌面端 Twilio 手机号设置',
  },
  SMS_PROVIDER: {
    prompt: '服务商',
    description: '旧版桌面端短信服务商设置',
  },
  DINGTALK_CLIENT_ID: {
    prompt: 'Client ID',
    description: '在钉钉开放平台的应用凭证页面查看，旧称 AppKey',
  },
  DINGTALK_CLIENT_SECRET: {
    prompt: 'Client Secret',
    description: '在钉钉开放平台中位于 Client ID 旁边，旧称 AppSecret',
  },
  DINGTALK_APP_KEY: {
    prompt: 'App Key',
    description: '旧版桌面端钉钉 App Key 设置',
  },
  DINGTALK_APP_SECRET: {
    prompt: 'App Secret',
    description: '旧版桌面端钉钉 App Secret 设置',
  },
  FEISHU_APP_ID: {
    prompt: 'App ID',
    description: '在飞书开放平台的应用凭证页面查看，以 cli_ 开头',
  },
  FEISHU_APP_SECRET: {
    prompt: 'App Secret',
    description: '在飞书开放平台中位于 App ID 旁边',
  },
  FEISHU_ENCRYPT_KEY: {
    prompt: '加密密钥',
    description: '仅在飞书应用启用了事件加密时填写，与该页面上的密钥一致',
  },
  FEISHU_VERIFICATION_TOKEN: {
    prompt: '验证 Token',
    description: '仅在飞书通过回调地址推送事件时填写，与该页面上的 Token 一致',
  },
  WECOM_BOT_ID: {
    prompt: '机器人 ID',
    description: '在企业微信的机器人页面查看',
  },
  WECOM_SECRET: {
    prompt: '密钥',
    description: '在企业微信的机器人页面中位于机器人 ID 旁边',
  },
  WECOM_CALLBACK_CORP_ID: {
    prompt: '企业 ID',
    description: '在企业微信管理后台的“我的企业”中查看，以 ww 开头',
  },
  WECOM_CALLBACK_CORP_SECRET: {
    prompt: 'Secret',
    description: '在企业微信管理后台的应用页面查看',
  },
  WECOM_CALLBACK_AGENT_ID: {
    prompt: 'Agent ID',
    description: '同一页面上的企业微信应用编号，例如 1000002',
  },
  WECOM_CALLBACK_TOKEN: {
    prompt: 'Token',
    description: '与企业微信应用“接收消息”设置中的 Token 一致',
  },
  WECOM_CALLBACK_ENCODING_AES_KEY: {
    prompt: 'EncodingAESKey',
    description: '43 位字母和数字，与企业微信应用“接收消息”设置中的一致',
  },
  WECOM_CORP_ID: {
    prompt: '企业 ID',
    description: '旧版桌面端企业微信企业 ID 设置',
  },
  WECOM_AGENT_ID: {
    prompt: 'Agent ID',
    description: '旧版桌面端企业微信 Agent ID 设置',
  },
  WEIXIN_ACCOUNT_ID: {
    prompt: '账号 ID',
    description: '通过微信扫码登录后自动填写',
  },
  WEIXIN_TOKEN: {
    prompt: 'Token',
    description: '通过微信扫码登录后自动填写',
  },
  WEIXIN_BASE_URL: {
    prompt: '接口地址',
    description: '通过微信扫码登录后自动填写，是一个网址',
  },
  WEIXIN_BOT_TOKEN: {
    prompt: '机器人 Token',
    description: '旧版桌面端微信机器人 Token 设置',
  },
  QQ_APP_ID: {
    prompt: 'App ID',
    description: '在 QQ 开放平台的机器人页面查看，是一串数字',
  },
  QQ_CLIENT_SECRET: {
    prompt: 'Client Secret',
    description: '在 QQ 开放平台的同一页面查看，名为 AppSecret',
  },
  QQ_ALLOWED_USERS: {
    prompt: '允许的 QQ 用户',
    description: '允许使用机器人的 QQ 用户,逗号分隔',
  },
  WEBHOOK_ENABLED: {
    prompt: '启用 Webhook',
    description: '是否启用 Webhook 接入：true 或 false',
  },
  WEBHOOK_PORT: {
    prompt: '端口',
    description: '接收 Webhook 事件的空闲端口，范围 1024 到 65535',
  },
  WEBHOOK_SECRET: {
    prompt: '密钥',
    description: '与发送 Webhook 事件的服务中填写的密钥一致',
  },
  API_SERVER_ENABLED: {
    prompt: '启用 API 服务器',
    description: '保持为 true，Quorvel 自身需要 API 服务器',
  },
  API_SERVER_KEY: {
    prompt: 'API 服务器密钥',
    description: '本地 API 服务器所需的 Bearer Token',
  },
  API_SERVER_PORT: {
    prompt: 'API 服务器端口',
    description: '请留空，Quorvel 会自动选择 API 服务器的空闲端口',
  },
  API_SERVER_HOST: {
    prompt: 'API 服务器主机',
    description: 'API 服务器监听的网络接口：127.0.0.1 仅限本机访问，0.0.0.0 允许网络中的所有人访问',
  },
  API_SERVER_MODEL_NAME: {
    prompt: 'API 服务器模型名称',
    description: 'API 服务器对外显示的模型名称',
  },
};
