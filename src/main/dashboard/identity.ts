import { dashboardIdentity } from '../../shared/dashboard/status.ts';
import type { ManagedDashboard } from './registry.ts';

/** Whether the identity that the page was given names this very server; "default" and nothing name the same profile. */
export function isCurrentDashboard({ connection }: ManagedDashboard, profile: string, identity: string): boolean {
  const lines = identity.split('\n');
  const named = lines[1] || 'default';
  lines[1] = connection.profile ?? '';
  return named === profile && lines.join('\n') === dashboardIdentity(connection);
}
