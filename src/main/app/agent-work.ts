import type { AgentWork } from '../../bridge/channels/install.ts';
import { boardsWith, stopTasksOf } from '../boards/index.ts';
import { type Dashboards, endRootWork, hasRootWork } from '../dashboard/index.ts';
import { isEngineCommandAtWork } from '../engine-files/index.ts';
import { whenIdle } from '../engine-renewal/index.ts';
import { isRemoteMode } from '../engine-state/index.ts';
import { isGatewayAtWork, isGatewayStartPending, listLocalGatewayProfiles } from '../gateway/index.ts';
import { createWorkQuestion } from '../processes/index.ts';
import { endRuns } from '../schedules/index.ts';

const PACE = { pollMs: 2000, slowestMs: 8000 };

/** Ends the commands that an agent has at work. Its pages hear that runs and tasks were stopped, not that they failed. */
export async function endWorkOf(agent: string): Promise<{ clean: boolean }> {
  await Promise.all([stopTasksOf(agent), endRuns(agent)]);
  return endRootWork(agent);
}

interface ChatsAtWork {
  /** On the legacy road. */
  isCarryingTurn(profile: string): boolean;
  /** Of all agents. A chat counts before its engine has heard of the message. */
  chatCount(): number;
}

/** What agents are at, for whoever would take their engine or their files away. Nothing here rejects. */
export function createAgentWork(dashboards: Dashboards, { isCarryingTurn, chatCount }: ChatsAtWork) {
  const ANY = '';
  const hasCommand = createWorkQuestion((agent) => (agent === ANY ? hasRootWork() : hasRootWork(agent)));

  /** Without `countsStarts`, a gateway that only starts is at nothing: nobody would miss anything yet. */
  async function workOfServers(
    agent: string,
    { sure = false, countsStarts = true } = {},
  ): Promise<AgentWork | undefined> {
    const [chats, ownQuestions, gateway] = await Promise.all([
      dashboards.isDashboardAtWork(agent, sure),
      dashboards.isPrivateServerAtWork(agent, sure),
      (countsStarts || !isGatewayStartPending(agent)) && isGatewayAtWork(agent, sure),
    ]);
    if (chats || ownQuestions || isCarryingTurn(agent)) return 'chat';
    return gateway ? 'gateway' : undefined;
  }

  async function hasCommandFor(agent: string): Promise<boolean> {
    if (!(await hasCommand(ANY))) return false;
    const places = [agent, ...(await boardsWith(agent))];
    return (await Promise.all(places.map((place) => hasCommand(place)))).includes(true);
  }

  async function isAgentAtWork(question?: { countsStarts: boolean }): Promise<boolean> {
    if (chatCount() > 0) return true;
    const agents = listLocalGatewayProfiles(true, () => {});
    const works = await Promise.all(agents.map((agent) => workOfServers(agent, question)));
    return works.some(Boolean) || (await hasCommand(ANY)) || chatCount() > 0;
  }

  /** By any agent, or by whoever is connected to another engine and will come back to this one. */
  const isEngineNeeded = async () => isRemoteMode() || (await isAgentAtWork()) || isRemoteMode();

  return {
    isAgentAtWork,
    isEngineNeeded,
    /** Also waits for the commands of the application's own, as a backup. */
    whenEngineIsFree: () => whenIdle(async () => isEngineCommandAtWork() || isEngineNeeded(), PACE),
    /** A process that hangs is at nothing, which takes a minute to tell. */
    async workOf(agent: string): Promise<AgentWork | undefined> {
      return (await workOfServers(agent, { sure: true })) ?? ((await hasCommandFor(agent)) ? 'command' : undefined);
    },
  };
}
