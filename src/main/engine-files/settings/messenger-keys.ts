import { envStatements, withEnvValues } from './env-text.ts';

const MESSENGER_KEY =
  /^(?:API_SERVER|BLUEBUBBLES|DINGTALK|DISCORD|EMAIL|FEISHU|HASS|MATRIX|MATTERMOST|QQ|SIGNAL|SLACK|SMS|TELEGRAM|TWILIO|WEBHOOK|WECOM|WEIXIN|WHATSAPP|YUANBAO)_/;

/** Whether a `.env` key belongs to a messaging platform, of which the engine's own API server is one. */
export function isPlatformEnvKey(key: string): boolean {
  return MESSENGER_KEY.test(key);
}

/** For a copy of the agent: two would answer one bot. */
export function withoutMessengers(env: string): string {
  const found = envStatements(env).flatMap(({ key }) => (key && isPlatformEnvKey(key) ? [[key, undefined]] : []));
  // An open quote that goes gives back the lines that it has swallowed.
  return found.length > 0 ? withoutMessengers(withEnvValues(env, Object.fromEntries(found))) : env;
}
