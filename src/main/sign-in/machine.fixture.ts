/*
 * Builds a temporary computer for the tests: folders on disk, an identity service on a loopback
 * port, and environment variables that point to them. A launch resets the modules and runs the
 * steps of a start in order, so what was in memory is gone while the files and the service's
 * records stay. It hands back the page's methods with the mocks for exit and work, by which a test
 * steers what happens next. Folder, server, variables and mocks are cleared away when the test
 * finishes.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { API, createService } from '../../../peers/cloud/service.ts';
import type { OstrelApi } from '../../bridge/index.ts';
import { createSecrets } from '../../platform/secrets/index.ts';
import type { Requests } from '../../platform/types.ts';
import type { LegacyHelper } from '../legacy-login/index.ts';
import type { RootExit } from '../root-switch/index.ts';
import type { SignInParts } from './parts.ts';

/**
 * These are phone numbers; the accounts' ids come from the service.
 */
export const [ANN, BOB] = ['13800000001', '13900000002'];
const CLEAN = { workersClean: true, gatewaysClean: true };

/** Ann's id, and what versions made of it that read it as a number. */
export const LONG_ID = '36028797018963969';
/**
 * The id is 2^55 + 1, and from 2^55 on doubles lie 8 apart, so Number() gives 2^55. String()
 * prints the shortest digits that read back as that double: "36028797018963970".
 */
export const ROUNDED_ID = String(Number(LONG_ID));

/** From now on the application reads ids exactly, as after an update. */
export function readIdsExactly(records: object): void {
  // Changes the records in place. Object.entries lists arrays by index too, so lists of ids are
  // covered, but an id that serves as a key stays as it is.
  for (const [key, value] of Object.entries(records)) {
    if (value === ROUNDED_ID) Object.assign(records, { [key]: LONG_ID });
    else if (typeof value === 'object' && value) readIdsExactly(value);
  }
}

interface Launch {
  /**
   * With false the key is opened all the same, but the storage says that it isn't available.
   */
  keyring?: boolean;
  /** What the keyring holds: a key of this byte alone. */
  keyByte?: number;
  legacyHelper?: LegacyHelper;
  /**
   * Spread last over the defaults in launchOnce, so a test's own part wins.
   */
  parts?: Partial<SignInParts>;
}

/** One person's computer with real files and a real identity service, but without engine and window. */
export async function createMachine() {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-sign-in-'));
  const [home, userData] = [join(folder, 'home'), join(folder, 'user')];
  for (const made of [home, userData]) mkdirSync(made);
  writeFileSync(join(folder, 'package.json'), '{"quorvelDistribution":{"schemaVersion":1,"distribution":"online"}}');
  const cloud = createService();
  // Port 0 lets the system choose a free one, so test files can run side by side. The number is
  // known once the server listens.
  const server = createServer(cloud.serve).listen(0, '127.0.0.1');
  await once(server, 'listening');
  for (const level of ['warn', 'error', 'info'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => {
    server.close();
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    rmSync(folder, { recursive: true });
  });
  vi.stubEnv('QUORVEL_IDENTITY_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}${API}`);
  vi.stubEnv('QUORVEL_BOOT_OSTREL_HOME', home);
  for (const name of ['OSTREL_HOME', 'QUORVEL_INSTALL_HOME']) vi.stubEnv(name, home);

  /** A new process, up to its window. It follows a relaunch that the start itself asks for. */
  async function launch(options: Launch = {}) {
    // One relaunch is followed at most: the second start is returned whatever it asks for.
    const first = await launchOnce(options);
    return first.exit.relaunch.mock.calls.length > 0 ? launchOnce(options) : first;
  }

  async function launchOnce({ keyring = true, keyByte = 0, legacyHelper, parts = {} }: Launch) {
    const key = createSecrets(async () => new Uint8Array(32).fill(keyByte));
    await key.open();
    // Empties the module cache, so the dynamic imports below make new copies with no memory of the
    // last launch. A test that needs a module of the running application must import it after the
    // launch too, or it gets another copy.
    vi.resetModules();
    const roots = await import('../roots/index.ts');
    roots.locateArtifact({ application: folder, resources: folder });
    roots.applyStartupDataRoot(userData);
    const root = roots.getRootState()?.decision.root ?? '';
    // The id comes from the folder's name: the root "home" has "of-home", which the tests look for
    // among an account's installations.
    roots.createFileOnce(join(root, '.env'), `QUORVEL_INSTALL_ID=of-${basename(root)}\n`);
    const accounts = await import('../accounts/index.ts');
    accounts.provideSecureStorage({ app: { ready: true }, secrets: { ...key, available: () => keyring } });

    const exit = { retireRuntimes: vi.fn<RootExit['retireRuntimes']>(async () => true), relaunch: vi.fn() };
    const { settleRoot } = await import('../app/settle-root.ts');
    const start = await settleRoot(exit, { enter() {}, note() {}, fail() {} }, () => false, legacyHelper);
    if (start === 'recovery') roots.deferRootBusinessStartup();
    if (start === 'open') await (await import('../root-switch/index.ts')).completePendingRootBind();

    const idle = async () => false;
    const work = { activeRunCount: vi.fn(() => 0), hasActiveDashboardWork: vi.fn(idle), isServerAtWork: vi.fn(idle) };
    // Built from the same two mocks, so a test that sets one of them changes this answer as well.
    const isAgentAtWork = async () => work.activeRunCount() > 0 || work.isServerAtWork();
    const openAddress = vi.fn(async (_address: string) => {});
    const { createOrganizationHandlers } = await import('../organizations/index.ts');
    const organizations = createOrganizationHandlers({ ...work, exit, openAddress, packaged: true });
    const signIn = (await import('./index.ts')).createSignInHandlers({
      exit,
      relayActive: () => false,
      reprovisionAfterLogin: async () => false,
      revertAfterLogout: async () => CLEAN,
      keepDrafts() {},
      notifyChatReadinessInvalidated() {},
      notifyLoginEnded() {},
      ...work,
      isAgentAtWork,
      ...parts,
    });
    const { methodName } = await import('../../bridge/method-names.ts');
    const methods: Record<string, unknown> = {};
    const requests = {
      handle(channel: string, answer: (...values: unknown[]) => unknown) {
        // Kept under the page's method names, so that a test calls api.authVerify and reaches the
        // handler without a window.
        methods[methodName(channel)] = answer;
      },
    } as Requests;
    accounts.installRootLockIpcGuard(requests, accounts.rootUnavailable);
    const everywhere = { ...signIn.everywhere, ...organizations.everywhere };
    for (const [channel, handler] of Object.entries(everywhere)) requests.handle(channel, handler as () => unknown);
    const api = methods as unknown as OstrelApi;

    /** The folder that is open, or "recovery". */
    const shows = start === 'recovery' ? start : basename(root);
    return {
      api,
      exit,
      work,
      openAddress,
      shows,
      accounts,
      signIn: (phone: string) => api.authVerify(phone, '123456'),
    };
  }

  const pointer = join(userData, 'quorvel-active-root.json');
  // The first root is the home folder itself; the others lie side by side in one folder under
  // names such as "a1002".
  const rootNamed = (name: string) => (name === 'home' ? home : join(folder, 'quorvel-accounts', name));
  return { cloud, pointer, rootNamed, launch };
}
