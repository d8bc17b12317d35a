import { readApiGatewayActivity } from './api-activity.ts';
import { bearer, getApiAuthHeaders } from './api-address.ts';
import type { GatewayRun } from './run.ts';

/** Whether the gateway that is proved to have this pid and address is at work. Rejects for every doubt. */
export async function askGatewayActivity(
  run: GatewayRun,
  profile: string,
  address: string,
  pid: number,
  repliesOnly = false,
): Promise<boolean> {
  const ask = (headers: Record<string, string>) => readApiGatewayActivity(address, headers, pid, fetch, repliesOnly);
  const apiKey = run.gatewayProcesses.get(profile)?.apiKey;
  return ask(apiKey === undefined ? getApiAuthHeaders(profile) : bearer(apiKey)).catch(async (error) => {
    // One that an earlier run left may have another key than the settings by now.
    const itsKey = apiKey === undefined && (await run.probe.getVariable(pid, 'API_SERVER_KEY'));
    if (!itsKey) throw error;
    return ask(bearer(itsKey));
  });
}
