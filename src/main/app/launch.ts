import type { App } from '../../platform/types.ts';
import { COMMERCIAL_BUNDLE_ENDPOINTS } from '../../shared/cloud-service.ts';

/** What the loaded application offers its launch. */
export interface Desktop {
  /** Returns at once; the window comes later. */
  startMainProcess(): void;
  /** False when there is no window to show yet; the window then comes to the front by itself. */
  activateMainWindow(): boolean;
  /** As when the user closes the window, whom it may ask first. */
  closeMainWindow(): void;
}

export interface LaunchHost {
  argv: string[];
  version: string;
  writeStdout(text: string): void;
  takeInstance: App['takeInstance'];
  quit(): void;
  loadDesktop(): Promise<Desktop>;
}

const isVersionInvocation = (argv: string[]) => argv.slice(1).includes('--version');
/** How an installer asks the running application to make room. */
const asksToClose = (argv: string[]) => argv.slice(1).includes('--ask-to-close');

type Launched = 'version' | 'secondary' | 'nobody-to-close' | 'primary';

/**
 * Decides what this start of the program is: a question for the version, a second launch, or the application itself.
 * A question never asks for the lock, so a running application doesn't notice it.
 */
export async function coordinateDesktopLaunch(host: LaunchHost): Promise<Launched> {
  if (isVersionInvocation(host.argv)) {
    host.writeStdout(`${host.version}\n`);
    host.quit();
    return 'version';
  }

  let desktop: Desktop | undefined;
  let activationPending = false;
  const closeDesktop = () => (desktop ? desktop.closeMainWindow() : host.quit());
  const activate = () => {
    activationPending = desktop ? !desktop.activateMainWindow() : true;
  };
  const wish = asksToClose(host.argv) ? 'close' : 'activate';
  const isFirst = host.takeInstance((wanted) => (wanted === 'close' ? closeDesktop() : activate()), wish);
  if (!isFirst || wish === 'close') {
    if (wish === 'activate') host.writeStdout('Quorvel is already open: its window comes to the front.\n');
    host.quit();
    return isFirst ? 'nobody-to-close' : 'secondary';
  }

  desktop = await host.loadDesktop();
  desktop.startMainProcess();
  if (activationPending) activate();
  return 'primary';
}

/** A build that would talk to the maker's service in the clear must not start at all. */
export function assertCommercialBundleEndpoints(endpoints: readonly string[] = COMMERCIAL_BUNDLE_ENDPOINTS): void {
  if (endpoints.length !== 2 || !endpoints.every((endpoint) => endpoint.startsWith('https://')))
    throw new Error('invalid-commercial-bundle-endpoint');
}
