import { later } from '../channel.ts';

export const chatChannels = {
  'send-message': later(),
  'abort-chat': later(),
  'redirect-chat': later(),
  'clarify-respond': later(),
  'start-gateway': later(),
  'restart-gateway': later(),
  'dashboard-status': later(),
  'desktop-first-submit-proof': later(),
  'start-dashboard': later(),
  'stop-dashboard': later(),
  'set-connection-config': later(),
  'set-connection-chat-transports': later(),
  'set-ssh-config': later(),
  'start-ssh-tunnel': later(),
};
