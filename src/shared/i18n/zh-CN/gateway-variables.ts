export const gatewayVariablesZh = {
  TELEGRAM_BOT_TOKEN: {
    prompt: '机器人 Token',
    description: 'Telegram 的机器人 Token',
  },
  TELEGRAM_ALLOWED_USERS: {
    prompt: '允许的 Telegram 用户',
    description: '允许使用机器人的 Telegram 用户 ID,逗号分隔',
  },
  TELEGRAM_PROXY: {
    prompt: '代理地址',
    description: 'Telegram 的代理地址',
  },
  DISCORD_BOT_TOKEN: {
    prompt: '机器人 Token',
    description: 'Discord 的机器人 Token',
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
    description: 'Discord 的回复模式',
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
    description: 'Mattermost 的服务器地址',
  },
  MATTERMOST_TOKEN: {
    prompt: 'Token',
    description: 'Mattermost 的 Token',
  },
  MATTERMOST_ALLOWED_USERS: {
    prompt: '允许的 Mattermost 用户',
    description: '允许使用机器人的 Mattermost 用户,逗号分隔',
  },
  MATRIX_HOMESERVER: {
    prompt: '主服务器地址',
    description: 'Matrix 的主服务器地址',
  },
  MATRIX_ACCESS_TOKEN: {
    prompt: '访问 Token',
    description: 'Matrix 的访问 Token',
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
    description: 'Signal 的账号',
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
    description: '是否启用 WhatsApp 接入',
  },
  WHATSAPP_MODE: {
    prompt: '运行模式',
    description: 'WhatsApp 的运行模式',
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
    description: 'BlueBubbles 的服务器地址',
  },
  BLUEBUBBLES_PASSWORD: {
    prompt: '密码',
    description: 'BlueBubbles 的密码',
  },
  BLUEBUBBLES_ALLOWED_USERS: {
    prompt: '允许的 iMessage 用户',
    description: '允许使用机器人的 iMessage 发件人,逗号分隔',
  },
  BLUEBUBBLES_URL: {
    prompt: '服务器地址',
    description: '旧版桌面端 BlueBubbles 服务器地址设置',
  },
  HASS_URL: {
    prompt: '服务器地址',
    description: 'Home Assistant 的服务器地址，例如 http://homeassistant.local:8123',
  },
  HASS_TOKEN: {
    prompt: 'Token',
    description: 'Home Assistant 的 Token',
  },
  EMAIL_ADDRESS: {
    prompt: '邮箱地址',
    description: 'Quorvel 收发邮件所用的邮箱地址',
  },
  EMAIL_PASSWORD: {
    prompt: '密码',
    description: '邮箱的密码',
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
    description: 'Twilio 的 Account SID',
  },
  TWILIO_AUTH_TOKEN: {
    prompt: 'Auth Token',
    description: 'Twilio 的 Auth Token',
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
    description: '钉钉的 Client ID',
  },
  DINGTALK_CLIENT_SECRET: {
    prompt: 'Client Secret',
    description: '钉钉的 Client Secret',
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
    description: '飞书的 App ID',
  },
  FEISHU_APP_SECRET: {
    prompt: 'App Secret',
    description: '飞书的 App Secret',
  },
  FEISHU_ENCRYPT_KEY: {
    prompt: '加密密钥',
    description: '飞书的加密密钥',
  },
  FEISHU_VERIFICATION_TOKEN: {
    prompt: '验证 Token',
    description: '飞书的验证 Token',
  },
  WECOM_BOT_ID: {
    prompt: '机器人 ID',
    description: '企业微信的机器人 ID',
  },
  WECOM_SECRET: {
    prompt: '密钥',
    description: '企业微信的密钥',
  },
  WECOM_CALLBACK_CORP_ID: {
    prompt: '企业 ID',
    description: '企业微信回调应用的企业 ID',
  },
  WECOM_CALLBACK_CORP_SECRET: {
    prompt: 'Secret',
    description: '企业微信回调应用的 Secret',
  },
  WECOM_CALLBACK_AGENT_ID: {
    prompt: 'Agent ID',
    description: '企业微信回调应用的 Agent ID',
  },
  WECOM_CALLBACK_TOKEN: {
    prompt: 'Token',
    description: '企业微信回调应用的 Token',
  },
  WECOM_CALLBACK_ENCODING_AES_KEY: {
    prompt: 'EncodingAESKey',
    description: '企业微信回调应用的 EncodingAESKey',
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
    description: '微信的账号 ID',
  },
  WEIXIN_TOKEN: {
    prompt: 'Token',
    description: '微信的 Token',
  },
  WEIXIN_BASE_URL: {
    prompt: '接口地址',
    description: '微信的接口地址',
  },
  WEIXIN_BOT_TOKEN: {
    prompt: '机器人 Token',
    description: '旧版桌面端微信机器人 Token 设置',
  },
  QQ_APP_ID: {
    prompt: 'App ID',
    description: 'QQ 机器人的 App ID',
  },
  QQ_CLIENT_SECRET: {
    prompt: 'Client Secret',
    description: 'QQ 机器人的 Client Secret',
  },
  QQ_ALLOWED_USERS: {
    prompt: '允许的 QQ 用户',
    description: '允许使用机器人的 QQ 用户,逗号分隔',
  },
  WEBHOOK_ENABLED: {
    prompt: '启用 Webhook',
    description: '是否启用 Webhook 接入',
  },
  WEBHOOK_PORT: {
    prompt: '端口',
    description: 'Webhook 的端口',
  },
  WEBHOOK_SECRET: {
    prompt: '密钥',
    description: 'Webhook 的密钥',
  },
  API_SERVER_ENABLED: {
    prompt: '启用 API 服务器',
    description: '通过 Quorvel 的 OpenAI 兼容 HTTP API 对外提供服务',
  },
  API_SERVER_KEY: {
    prompt: 'API 服务器密钥',
    description: '本地 API 服务器所需的 Bearer Token',
  },
  API_SERVER_PORT: {
    prompt: 'API 服务器端口',
    description: 'API 服务器的端口',
  },
  API_SERVER_HOST: {
    prompt: 'API 服务器主机',
    description: 'API 服务器监听的网络接口',
  },
  API_SERVER_MODEL_NAME: {
    prompt: 'API 服务器模型名称',
    description: 'API 服务器对外显示的模型名称',
  },
};
