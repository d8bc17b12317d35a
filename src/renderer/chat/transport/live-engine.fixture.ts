/** Node's modules, and what runs on them, have no types in the interface. */
const load = (address: string) => import(/* @vite-ignore */ address);
const checkout = import.meta.url.replace(/src\/renderer\/.*/, '');

export interface LiveEngine {
  /** Starts its server, unless that runs. The conversations of the one before are still there. */
  start(): Promise<{ address: string; pid: number; port: number }>;
  /** Ends the server at once, as a crash does. */
  kill(): Promise<void>;
  remove(): Promise<void>;
}

/** The stand-in engine in a home of its own, for talking to it over a real socket. */
export async function installLiveEngine(): Promise<LiveEngine> {
  const { spawn } = await load('node:child_process');
  const { once } = await load('node:events');
  const { mkdtemp, rm } = await load('node:fs/promises');
  const { connect } = await load('node:net');
  const { tmpdir } = await load('node:os');
  const { env } = await load('node:process');
  const { installEngine } = await load(`${checkout}scripts/engine-payload.ts`);
  const { freePort } = await load(`${checkout}tests/ports.ts`);

  const home = await mkdtemp(`${tmpdir()}/chat-engine-`);
  await installEngine(home);
  const token = crypto.randomUUID();
  const port = await freePort();
  const address = `ws://127.0.0.1:${port}/api/ws?token=${token}`;
  let server: ReturnType<typeof spawn>;

  const runs = () => server && server.exitCode === null && server.signalCode === null;

  async function start() {
    if (runs()) return { address, pid: server.pid, port };
    server = spawn('venv/bin/python', ['ostrel', 'serve', '--isolated', '--host', '127.0.0.1', '--port', `${port}`], {
      cwd: `${home}/ostrel-agent`,
      env: { ...env, OSTREL_HOME: home, OSTREL_DASHBOARD_SESSION_TOKEN: token },
      stdio: 'ignore', // its logs lie in the home
    });
    while (!(await answers())) {
      if (!runs()) throw new Error(`The engine ended with ${server.exitCode}`);
    }
    return { address, pid: server.pid, port };
  }

  function answers(): Promise<boolean> {
    return new Promise((resolve) => {
      const socket = connect(port, '127.0.0.1', () => {
        socket.destroy();
        resolve(true);
      });
      socket.on('error', () => setTimeout(resolve, 20, false));
    });
  }

  async function kill() {
    if (runs() && server.kill('SIGKILL')) await once(server, 'exit');
  }

  return {
    start,
    kill,
    async remove() {
      await kill();
      await rm(home, { recursive: true, force: true });
    },
  };
}
