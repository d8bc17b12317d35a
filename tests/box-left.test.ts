/** What an appliance gets from the messengers and schedules of three agents, once it has been left. */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import type { Box } from '../peers/box/record.ts';
import { practiceModel } from '../peers/model/server.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { runningBox } from '../src/main/boxes/office.fixture.ts';
import { createUser } from './application.ts';

const SOON = { interval: 200 };
const AGENTS = ['default', 'work', 'mine'] as const;
type Agent = (typeof AGENTS)[number];
const GONE = /No address is known for the provider/;
const ANSWER = /For real answers|succeeded/;
/** A conversation keeps to its provider; a new one begins without any, and the engine itself says so. */
const NO_MODEL = new RegExp(`${GONE.source}|succeeded`);

test('an appliance that withdrew its model, moved, was exchanged or disconnected gets not one request', async () => {
  const user = await createUser();
  onTestFinished(user.remove);
  await installEngine(user.home);
  // A server of the test's own, on a free port, hands its requests to the practice model. The
  // agent "mine" uses it, so its answers do not depend on any appliance.
  const own = createServer((request, response) => practiceModel.emit('request', request, response));
  await once(own.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void own.close());
  const address = `http://127.0.0.1:${(own.address() as AddressInfo).port}/v1`;

  /** Where an earlier version left the address of the appliance before. */
  const former = await runningBox('B0');
  const folder = (agent: Agent) => (agent === 'default' ? user.home : join(user.home, 'profiles', agent));
  // "default" and "work" begin with the address of the former appliance in their config, while
  // "mine" has a model of its own and must keep it throughout.
  for (const agent of AGENTS) {
    const route =
      agent === 'mine'
        ? `{provider: custom, default: practice, base_url: "${address}"}`
        : `{provider: custom:quorvel-box-chat, default: practice, base_url: "http://${former.address}:18500/v1"}`;
    mkdirSync(join(folder(agent), 'cron'), { recursive: true });
    writeFileSync(join(folder(agent), 'config.yaml'), `model: ${route}\n`);
    const keys = [
      'TELEGRAM_BOT_TOKEN=x',
      'TELEGRAM_ALLOWED_USERS=li',
      'OPENAI_API_KEY=sk-own',
      'OSTREL_STANDIN=tick=1',
    ];
    writeFileSync(join(folder(agent), '.env'), `${keys.join('\n')}\n`);
  }
  const { page } = await user.start();
  // The agent's name is part of the text, so a wait cannot be satisfied by the status of the agent
  // that was open before.
  const phase = () => page.evaluate(() => ostrelAPI.getIntranetStatus().then((it) => `${it.profile} ${it.phase}`));

  /** The agent is opened, which brings it what the appliance offers. */
  async function open(agent: Agent): Promise<void> {
    await page.evaluate((name) => ostrelAPI.setActiveProfile(name), agent);
    await expect.poll(phase, SOON).toMatch(new RegExp(`^${agent} (ready|idle)$`));
  }
  // Without an argument both values are undefined, and the present appliance is asked again. The
  // wait names "default", so that agent must be the open one whenever this is called.
  async function connect(box?: Box): Promise<void> {
    await page.evaluate(([at, serial]) => ostrelAPI.syncIntranet(at, serial), [box?.address, box?.serial]);
    await expect.poll(phase, SOON).toBe('default ready');
  }

  /** A contact, whose conversation goes on. A gateway that has just come back connects its messenger a moment later. */
  async function write(agent: Agent): Promise<string> {
    // Evaluated in the page, so it may use its argument but none of the test's variables.
    const state = async (name: Agent) => (await ostrelAPI.getMessagingPlatforms(name)).platforms[0]?.state;
    await expect.poll(() => page.evaluate(state, agent), SOON).toBe('connected');
    const named = agent === 'default' ? [] : ['--profile', agent];
    const words = ['-B', join(user.home, 'ostrel-agent/ostrel'), ...named, 'message', 'telegram', 'li', 'Hello'];
    const env = { ...process.env, OSTREL_HOME: user.home };
    return (await promisify(execFile)('/usr/bin/python3', words, { env })).stdout;
  }
  /** In the agent's gateway, which has read its settings long ago. */
  async function run(agent: Agent): Promise<string> {
    const file = join(folder(agent), 'cron/jobs.json');
    // The job of "default" names the provider itself; the other two leave it to the agent's
    // config. Both ways of finding a model are covered like this.
    const route = agent === 'default' ? { provider: 'custom:quorvel-box-chat', model: 'practice' } : {};
    const job = {
      id: 'a',
      name: 'a',
      prompt: 'Hello',
      enabled: true,
      state: 'scheduled',
      schedule: '0 0 1 1 *',
      ...route,
    };
    // The due time lies in 2020, so the job is overdue at once although its schedule names only
    // the first of January.
    const more = { deliver: 'local', repeat: { times: null, completed: 0 }, next_run_at: '2020-01-01T00:00:00+00:00' };
    writeFileSync(file, JSON.stringify({ jobs: [{ ...job, ...more }] }));
    // The file has just been written without a last status, so one that appears belongs to this
    // run. An error is handed back as text, and a run without one gives the word that the patterns
    // accept.
    const ran = () => JSON.parse(readFileSync(file, 'utf8')).jobs[0];
    await expect.poll(() => ran().last_status, SOON).toBeTruthy();
    return ran().last_error ?? 'succeeded';
  }
  /** Each agent's conversation and job end as these words say, and none of these appliances hears of them. */
  async function expectAnswers(left: Box[], words: Record<Agent, RegExp>): Promise<void> {
    // Earlier requests are dropped, so what is found at the end was sent during these
    // conversations and jobs. Only paths below /v1/ count there, as an appliance may still be
    // asked for other things.
    for (const box of left) box.requests = [];
    for (const agent of AGENTS) {
      expect(await write(agent), `${agent}'s contact`).toMatch(words[agent]);
      expect(await run(agent), `${agent}'s job`).toMatch(words[agent]);
    }
    expect(left.flatMap(({ requests }) => requests.filter(({ path }) => path.startsWith('/v1/')))).toEqual([]);
  }

  const first = await runningBox('B1');
  // The first start alone must have removed the former address from the three configs, before any
  // new appliance is connected.
  await expect.poll(phase, SOON).toBe('default idle');
  for (const agent of AGENTS)
    expect(readFileSync(join(folder(agent), 'config.yaml'), 'utf8')).not.toContain(former.address);
  // "work" and "mine" are opened once to receive what the appliance offers. "default" comes last,
  // because connect waits for it.
  await connect(first);
  await open('work');
  await open('mine');
  await open('default');
  for (const agent of AGENTS) await page.evaluate((name) => ostrelAPI.startGateway(name), agent);
  await expectAnswers([], { default: ANSWER, work: ANSWER, mine: ANSWER });
  // Shows that model requests do get recorded. Without this, the empty lists expected later would
  // prove nothing.
  expect(first.requests.filter(({ path }) => path.startsWith('/v1/'))).not.toEqual([]);

  const { models } = first;
  // The appliance still runs but offers no model. "default" and "work" must then report a missing
  // address instead of trying the old one, while "mine" goes on answering.
  first.models = [];
  await connect();
  await expectAnswers([first], { default: GONE, work: GONE, mine: ANSWER });

  // It is back for all agents, whoever is open.
  first.models = models;
  await connect();
  await expectAnswers([], { default: ANSWER, work: ANSWER, mine: ANSWER });
  // The same serial at another address stands for a move. The old appliance is not stopped, so a
  // request sent there by mistake would be recorded.
  const moved = await runningBox('B1');
  await connect(moved);
  await expectAnswers([first], { default: ANSWER, work: ANSWER, mine: ANSWER });

  // Another serial stands for an exchange. Both earlier appliances are watched from here on.
  const next = await runningBox('B2');
  await connect(next);
  await expectAnswers([first, moved], { default: ANSWER, work: ANSWER, mine: ANSWER });
  const left = await page.evaluate(async () =>
    ostrelAPI.disconnectIntranet((await ostrelAPI.getIntranetStatus()).contextId ?? '', 'B2'),
  );
  expect(left.ok).toBe(true);
  // The gateways must run again after the disconnect, since the messages and jobs that follow go
  // through them.
  for (const agent of AGENTS)
    await expect.poll(() => page.evaluate((it) => ostrelAPI.gatewayStatus(it), agent), SOON).toBe(true);
  // For "work" either ending is accepted, as its new job names no provider and so may fail
  // differently from its old conversation. The job of "default" names the appliance's provider and
  // must report the missing address.
  await expectAnswers([first, moved, next], { default: GONE, work: NO_MODEL, mine: ANSWER });
});
