const MESSENGER_KEY =
  /^(?:API_SERVER|BLUEBUBBLES|DINGTALK|DISCORD|EMAIL|FEISHU|HASS|MATRIX|MATTERMOST|QQ|SIGNAL|SLACK|SMS|TELEGRAM|TWILIO|WEBHOOK|WECOM|WEIXIN|WHATSAPP|YUANBAO)_/;

/** Whether a `.env` key belongs to a messaging platform, of which the engine's own API server is one. */
export function isPlatformEnvKey(key: string): boolean {
  return MESSENGER_KEY.test(key);
}
