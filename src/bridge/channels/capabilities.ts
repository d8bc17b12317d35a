/*
 * Lists the request channels whose names begin with `kavrin-`. The entries are all made alike and
 * state no arguments or results here.
 */
import { later } from '../channel.ts';

export const capabilitiesChannels = {
  'kavrin-status': later(),
  'kavrin-setup': later(),
  'kavrin-get-port': later(),
  'kavrin-set-port': later(),
  'kavrin-get-ws-url': later(),
  'kavrin-set-ws-url': later(),
  'kavrin-start-all': later(),
  'kavrin-stop-all': later(),
  'kavrin-get-logs': later(),
  'kavrin-start-dev': later(),
  'kavrin-stop-dev': later(),
  'kavrin-start-adapter': later(),
  'kavrin-stop-adapter': later(),
};
