import { modelPart } from '../consent/offers.ts';
import type { ManagedPlan } from '../planner/types.ts';
import { logManagedApplyDiagnostic } from '../session/diagnostic.ts';
import type { SessionResult } from '../session/types.ts';
import { hasSharedSkillDirectory, readSharedSkillList } from '../skills/state.ts';
import type { ManagedApplyInput } from '../store/candidate.ts';
import type { RawHello } from '../wire/hello.ts';
import type { ReadBox } from './read-box.ts';
import { type AfterModels, addWithdrawals, BACKGROUND_PARTS, fail, finish, partsServedBy, type Run } from './run.ts';
import { buildBoxSnapshot } from './snapshot.ts';
import type { BoxSyncResult } from './types.ts';
import { entriesOf, type ProfileState, withdrawalItems } from './withdrawals.ts';

/** Hands an input to the session. Only a result that is in place keeps its plan. */
export async function applyThroughSession(
  run: Run,
  { box, published, hello, questions }: ReadBox,
  before: ProfileState,
  input: ManagedApplyInput,
): Promise<SessionResult> {
  const { session, identityRoot, profileDir, onProgress } = run.request;
  onProgress?.('applying');
  const waitingModels = hello.catalog.items.flatMap(({ groupKey }) =>
    questions.has(modelPart(groupKey)) ? [groupKey] : [],
  );
  const proven = {
    switchEvidence: { boxSerialNumber: box.serialNumber, skillManifestValidated: true },
    waitingModels,
    address: box.address,
  };
  const { status, plan } = await session.apply({ ...input, ...proven });
  if (plan) run.offer = { hello: withoutServices(published), ...proven };
  // "saved" is written too, and is what every change answers while an engine runs.
  if ((status === 'committed' || status === 'saved') && run.current()) {
    // A model that is only one too many hasn't been withdrawn.
    const offered = { ...input.hello, models: published.models };
    addWithdrawals(run, withdrawalItems(before, identityRoot, profileDir, offered, box.serialNumber));
  }
  return ['committed', 'unchanged', 'saved'].includes(status) ? { status, plan } : { status };
}

const withoutServices = ({ mcpServers: _, mcpSecretsRevision: __, ...hello }: RawHello): RawHello => hello;

/** Models come first, so that a chat can use them while the rest is fetched. Nothing when the run goes on. */
export async function applyModels(run: Run, read: ReadBox, before: ProfileState): Promise<BoxSyncResult | undefined> {
  if (!run.current()) return fail(run);
  const { status, plan } = await applyThroughSession(run, read, before, {
    hello: withoutServices(read.raw),
    deviceBox: read.box,
    allowed: read.allowed,
  });
  if (!plan) return finish(run, { status });
  if (!run.current()) return fail(run);
  try {
    run.afterModels = takeStock(run.request.identityRoot, read, plan);
  } catch (error) {
    logManagedApplyDiagnostic('models-apply', { stage: 'snapshot' }, { status, plan }, true);
    throw error;
  }
  run.request.onModelsReady?.({ status, snapshot: structuredClone(run.afterModels.snapshot) });
  return undefined;
}

/** What stands in the files by now, for a run that ends early. */
function takeStock(root: string, { hello, box, excess, questions }: ReadBox, plan: ManagedPlan): AfterModels {
  const skills = { installed: readSharedSkillList(root), installResults: [] };
  const snapshot = buildBoxSnapshot({ hello, address: box.address, plan, questions, skills, excess });
  for (const part of BACKGROUND_PARTS) snapshot.features[part] = { state: 'preparing' };

  const { hasService } = entriesOf(plan.configYaml);
  const retainedServices = plan.manifest.mcpServers
    .filter(({ key, boxSerialNumber }) => boxSerialNumber === box.serialNumber && hasService(key))
    .map(({ name }) => name);
  const retainedParts = partsServedBy(retainedServices);
  if (hasSharedSkillDirectory(root, snapshot.skills)) retainedParts.push('skills');
  return { snapshot, retainedServices, retainedParts };
}
