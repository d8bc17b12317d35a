/*
 * Brings in what follows the models: a box's services first, then its skills, handed to the
 * session together as one input. Before each stage `run.failure` is set to that stage's code, so
 * an error is put down to the step it came from. After the services and again after the skills the
 * run asks whether it is still current, and if not it ends without applying. A result with a plan
 * becomes the snapshot, and one without goes to `refused`.
 */
import type { BoxMcpRow } from '../../../shared/boxes/snapshot.ts';
import { endWithdrawn } from '../beside.ts';
import { prepareSkillSync } from '../skills/prepare.ts';
import { createSkillStore } from '../skills/store.ts';
import { oddServers, parseMcp } from '../wire/mcp-servers.ts';
import { BOX_CLIENT_VERSION, boxOrigin } from '../wire/protocol.ts';
import { readSkills } from '../wire/skill-manifest.ts';
import { applyThroughSession } from './apply-models.ts';
import { boxContentDigest } from './content-digest.ts';
import type { ReadBox } from './read-box.ts';
import { BACKGROUND_PARTS, fail, finish, patienceOf, type Run } from './run.ts';
import { prepareServices, showServices } from './services.ts';
import { buildBoxSnapshot } from './snapshot.ts';
import type { BoxSyncResult } from './types.ts';
import type { ProfileState } from './withdrawals.ts';

/** The models wait for it with their first use, and no skill needs a restart of the engines. */
const SKILLS_PATIENCE_MS = 5000;

/** Fetches services and secrets, then skills, and applies what is whole. */
export async function applyRest(run: Run, read: ReadBox, before: ProfileState): Promise<BoxSyncResult> {
  const { artifact, identityRoot, onProgress } = run.request;
  const { box, deviceId, raw, hello, manifest, excess, questions } = read;

  run.failure.code = 'mcp-config-failed';
  // A hello without this key leaves `servers` undefined: no rows are shown, nothing is fetched,
  // and the spread into the input below adds nothing.
  const servers = Object.hasOwn(raw, 'mcpServers') ? parseMcp(raw.mcpServers) : undefined;
  if (servers)
    showServices(
      run,
      read,
      servers.map(({ name, displayName, type }) => ({ name, displayName, type, state: 'preparing' })),
    );
  onProgress?.('preparing');
  const services = servers && (await prepareServices(run, read, servers));
  if (servers && !services) return fail(run, { status: 'stopped', code: 'cancelled' });
  if (!run.current()) return fail(run);

  run.failure = { code: 'skill-install-failed', parts: ['skills'] };
  const update = await prepareSkillSync({
    artifact,
    identityRoot,
    boxAddress: boxOrigin(box.address),
    deviceId,
    boxSerialNumber: box.serialNumber,
    clientVersion: BOX_CLIENT_VERSION,
    manifest,
    signal: run.signal,
    current: run.current,
    waitFor: patienceOf(run, SKILLS_PATIENCE_MS),
  });
  // Opens as soon as the update exists, so that `finally` discards it after success, refusal,
  // cancellation and a thrown error alike.
  try {
    if (!run.current()) return fail(run);
    endWithdrawn(run.request.session.signal, run.putOff);
    run.failure = { code: 'background-apply-failed', parts: BACKGROUND_PARTS };
    const input = {
      hello: raw,
      sourceDigest: boxContentDigest(raw, manifest),
      skills: { ...update, remembered: box },
      ...services,
    };
    const { status, plan } = await applyThroughSession(run, read, before, input);
    // `applyThroughSession` passes a plan on only with `committed`, `unchanged` or `saved`, so
    // every other status ends here.
    if (!plan) return refused(run, read, status);

    const odd = { servers: servers ? oddServers(raw.mcpServers) : [], skills: readSkills(manifest).odd };
    const source = { hello, address: box.address, plan, questions, servers, skills: update.next, excess, odd };
    const snapshot = buildBoxSnapshot(source);
    // Replaces the state built from `update.next`, because part of the skills is still to come.
    if (update.isUnfinished) snapshot.features.skills = { state: 'preparing' };
    if (snapshot.mcpServers) showServices(run, read, snapshot.mcpServers);
    // What was left out says why at its row. The rest is in place.
    return finish(run, { status, snapshot });
  } finally {
    await createSkillStore(identityRoot).discard(update);
  }
}

function refused(run: Run, read: ReadBox, status: BoxSyncResult['status']): BoxSyncResult {
  if (status !== 'runtime-busy') return fail(run, { status });
  // Only a row still `preparing` now waits for the reply to end; a row that has reached another
  // state keeps it.
  const waiting = (row: BoxMcpRow): BoxMcpRow =>
    row.state === 'preparing' ? { ...row, state: 'pending', stage: 'awaiting-reply' } : row;
  if (run.mcpRows) showServices(run, read, run.mcpRows.map(waiting));
  return fail(run, { status, code: status });
}
