import { later } from '../channel.ts';

export const boxesChannels = {
  'intranet-status': later(),
  'intranet-discover': later(),
  'intranet-sync': later(),
  'intranet-cancel': later(),
  'intranet-disconnect': later(),
  'intranet-presentation': later(),
  'intranet-skill-copy': later(),
  'intranet-download': later(),
  'intranet-model-request-begin': later(),
  'intranet-model-request-end': later(),
};
