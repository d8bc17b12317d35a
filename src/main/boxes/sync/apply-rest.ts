import { join } from 'node:path';
import type { BoxMcpRow } from '../../../shared/boxes/snapshot.ts';
import { fileBytes } from '../../shared-files/index.ts';
import { sameJson } from '../same-json.ts';
import { prepareSkillSync } from '../skills/prepare.ts';
import { createSkillStore } from '../skills/store.ts';
import { oddServers, parseMcp } from '../wire/mcp-servers.ts';
import { BOX_CLIENT_VERSION, boxOrigin } from '../wire/protocol.ts';
import { readSkills } from '../wire/skill-manifest.ts';
import { applyThroughSession, takeStock } from './apply-models.ts';
import { boxContentDigest } from './content-digest.ts';
import type { ReadBox } from './read-box.ts';
import { BACKGROUND_PARTS, fail, finish, PATIENCE_MS, type Run } from './run.ts';
import { prepareServices, showServices } from './services.ts';
import { buildBoxSnapshot } from './snapshot.ts';
import type { BoxSyncResult } from './types.ts';
import type { ProfileState } from './withdrawals.ts';

/** Fetches services and secrets, then skills, and applies what is whole. */
export async function applyRest(run: Run, read: ReadBox, before: ProfileState): Promise<BoxSyncResult> {
  const { artifact, identityRoot, profileDir, onProgress } = run.request;
  const { box, deviceId, raw, hello, manifest, excess, questions } = read;

  run.failure.code = 'mcp-config-failed';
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

  /** The services don't wait for skills that take long. True when that has changed the profile. */
  async function applyServices(): Promise<boolean> {
    if (!services || !run.current()) return false;
    const settings = () => ['config.yaml', '.env'].map((name) => String(fileBytes(join(profileDir, name))));
    const unwritten = settings();
    const { plan } = await applyThroughSession(run, read, before, { hello: raw, ...services });
    if (!plan) return true; // The run has to say why.
    if (run.afterModels) {
      const { retainedServices, retainedParts } = takeStock(identityRoot, read, plan);
      Object.assign(run.afterModels, { retainedServices, retainedParts });
    }
    onProgress?.('preparing');
    return !sameJson(unwritten, settings());
  }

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
    patienceMs: run.request.patienceMs ?? PATIENCE_MS,
    onLate: applyServices,
  });
  try {
    if (!run.current()) return fail(run);
    if (update.isUnfinished) run.isUnfinished = true;
    run.failure = { code: 'background-apply-failed', parts: BACKGROUND_PARTS };
    const input = {
      hello: raw,
      sourceDigest: boxContentDigest(raw, manifest),
      skills: { ...update, remembered: box },
      ...services,
    };
    const { status, plan } = await applyThroughSession(run, read, before, input);
    if (!plan) return refused(run, read, status);

    const odd = { servers: servers ? oddServers(raw.mcpServers) : [], skills: readSkills(manifest).odd };
    const source = { hello, address: box.address, plan, questions, servers, skills: update.next, excess, odd };
    const snapshot = buildBoxSnapshot(source);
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
  const waiting = (row: BoxMcpRow): BoxMcpRow =>
    row.state === 'preparing' ? { ...row, state: 'pending', stage: 'awaiting-reply' } : row;
  if (run.mcpRows) showServices(run, read, run.mcpRows.map(waiting));
  return fail(run, { status, code: status });
}
