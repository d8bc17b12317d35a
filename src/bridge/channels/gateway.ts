import { later } from '../channel.ts';

export const gatewayChannels = {
  'get-runtime-route-ownership-evidence': later(),
  'is-remote-mode': later(),
  'is-remote-only-mode': later(),
  'is-ssh-tunnel-active': later(),
  'stop-ssh-tunnel': later(),
  'test-remote-connection': later(),
  'stop-gateway': later(),
  'gateway-status': later(),
};
