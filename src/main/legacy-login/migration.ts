import type { fetchMe } from '../accounts/index.ts';
import { normalizeAccountId } from '../roots/index.ts';
import type { LegacyCandidate } from './frames.ts';
import { capture, type Snapshot, type SnapshotSource } from './snapshot.ts';

type Obstacle =
  | 'legacy-migration-busy'
  | 'legacy-snapshot-unavailable'
  | 'legacy-migration-superseded'
  | 'legacy-helper-failed'
  | 'legacy-token-unverified'
  | 'legacy-owner-mismatch'
  | 'legacy-commit-unverified'
  | 'legacy-migration-unavailable';

export type LegacyMigrationResult =
  { kind: 'not-applicable' | 'migrated-restarting' } | { kind: 'recovery-required'; reason: Obstacle };

interface MigrationSteps extends SnapshotSource {
  recover(cipher: Uint8Array): Promise<LegacyCandidate>;
  prove(token: string): ReturnType<typeof fetchMe>;
  commit(token: string, accountId: string, snapshot: Snapshot): Promise<{ ok: boolean }>;
}

const stays = (reason: Obstacle): LegacyMigrationResult => ({ kind: 'recovery-required', reason });

async function rescue(steps: MigrationSteps, snapshot: Snapshot): Promise<LegacyMigrationResult> {
  if (!snapshot.isCurrent()) return stays('legacy-migration-superseded');
  const candidate = await steps.recover(Buffer.from(snapshot.cipher));
  if (!snapshot.isCurrent()) return stays('legacy-migration-superseded');
  if (candidate.kind === 'error') return stays('legacy-helper-failed');

  const proof = await steps.prove(candidate.token);
  if (!snapshot.isCurrent()) return stays('legacy-migration-superseded');
  const accountId = proof.ok && proof.status === 200 && normalizeAccountId(proof.data?.accountId);
  if (!accountId) return stays('legacy-token-unverified');
  // An organisation's root belongs to one account, too: the next start would throw another one's login away.
  if ((snapshot.ownerAccountId ?? accountId) !== accountId) return stays('legacy-owner-mismatch');

  const { ok } = await steps.commit(candidate.token, accountId, snapshot);
  return ok ? { kind: 'migrated-restarting' } : stays('legacy-commit-unverified');
}

/** Never rejects, and writes nothing itself: only the commit replaces the session file. */
export async function migrateLegacySession(steps: MigrationSteps): Promise<LegacyMigrationResult> {
  if (steps.busy()) return stays('legacy-migration-busy');
  let snapshot: Snapshot;
  try {
    snapshot = capture(steps);
  } catch {
    return stays('legacy-snapshot-unavailable'); // whatever is wrong with the files, the recovery screen is next
  }
  return rescue(steps, snapshot).catch(() => stays('legacy-migration-unavailable'));
}
