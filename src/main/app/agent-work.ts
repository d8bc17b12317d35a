import type { AgentWork } from '../../bridge/channels/install.ts';
import { boardsWith, stopTasksOf } from '../boards/index.ts';
import { type Dashboards, endRootWork, hasRootWork } from '../dashboard/index.ts';
import { isGatewayAtWork } from '../gateway/index.ts';
import { createWorkQuestion } from '../processes/index.ts';
import { endRuns } from '../schedules/index.ts';

/** Ends the commands that an agent has at work. Its pages hear that runs and tasks were stopped, not that they failed. */
export async function endWorkOf(agent: string): Promise<{ clean: boolean }> {
  await Promise.all([stopTasksOf(agent), endRuns(agent)]);
  return endRootWork(agent);
}

/** What agents are at, for whoever would take their engine or their files away. Never rejects. */
export function createAgentWork(dashboards: Dashboards, isCarryingTurn: (profile: string) => boolean) {
  const ANY = '';
  const hasCommand = createWorkQuestion((agent) => (agent === ANY ? hasRootWork() : hasRootWork(agent)));

  async function workOfServers(agent: string): Promise<AgentWork | undefined> {
    const [chats, ownQuestions, gateway] = await Promise.all([
      dashboards.isDashboardAtWork(agent),
      dashboards.isPrivateServerAtWork(agent),
      isGatewayAtWork(agent),
    ]);
    if (chats || ownQuestions || isCarryingTurn(agent)) return 'chat';
    return gateway ? 'gateway' : undefined;
  }

  async function hasCommandFor(agent: string): Promise<boolean> {
    if (!(await hasCommand(ANY))) return false;
    const places = [agent, ...(await boardsWith(agent))];
    return (await Promise.all(places.map(hasCommand))).includes(true);
  }

  return {
    async workOf(agent: string): Promise<AgentWork | undefined> {
      return (await workOfServers(agent)) ?? ((await hasCommandFor(agent)) ? 'command' : undefined);
    },
  };
}
