import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { enginePaths } from '../profile-paths/index.ts';

/** Why no server can be started on this machine at all. Names local paths: redact it before anybody sees it. */
export function unsupportedReasonForLocalSpawn(): string | undefined {
  const { OSTREL_REPO, OSTREL_PYTHON } = enginePaths;
  if (!existsSync(OSTREL_REPO)) return `Quorvel repo not found at ${OSTREL_REPO}.`;
  if (!existsSync(OSTREL_PYTHON)) return `Quorvel Python environment not found at ${OSTREL_PYTHON}.`;
  return undefined;
}

export const webDistFolder = () => join(enginePaths.OSTREL_REPO, 'ostrel_cli', 'web_dist');

/** Without it the server builds its web interface first, which takes minutes. */
export const dashboardHasPrebuiltWebDist = () => existsSync(join(webDistFolder(), 'index.html'));

/** The engine's command for a server; the default profile has no name to give. */
export function buildLocalDashboardCliArgs(
  profile: string | undefined,
  port: number,
  { skipBuild }: { skipBuild: boolean },
): string[] {
  return [
    ...(profile ? ['--profile', profile] : []),
    ...['serve', '--isolated', '--host', '127.0.0.1', '--port', String(port)],
    ...(skipBuild ? ['--skip-build'] : []),
  ];
}
