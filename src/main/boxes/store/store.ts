import { isAbsolute } from 'node:path';
import { isRecord } from '../../../shared/record.ts';
import {
  type AllowedOffer,
  boxProfileKey,
  connectedBox,
  type DeviceBox,
  manifestBytes,
  manifestFile,
  parseManifest,
  profileOwnership,
  rootOwnership,
} from '../../box-manifest/index.ts';
import { fileBytes } from '../../shared-files/index.ts';
import { readAllowed } from '../consent/allowed.ts';
import { exists, same, swapFile } from '../disk.ts';
import { type Artifact, knowsBoxes } from '../distribution.ts';
import { type IsOffered, withoutWithdrawn } from '../planner/models.ts';
import type { ManagedPlan } from '../planner/types.ts';
import { check } from '../wire/fields.ts';
import { buildCandidate, type ManagedApplyInput, type StoreRejection } from './candidate.ts';
import { canRecoverChanges, configJournalFile, publishChanges, recoverChanges } from './journal.ts';
import { type Changes, readPresent } from './present.ts';

interface StoreResult<Status extends string> {
  status: Status | 'disabled' | 'blocked' | 'recovery-required' | 'unchanged';
  plan?: ManagedPlan;
  rejection?: StoreRejection;
}

export type ManagedStore = ReturnType<typeof createManagedStore>;

/**
 * Changes one profile's `config.yaml` and `.env` and the manifest together, whenever the process may die. It knows
 * nothing of the engine: its caller has stopped or fenced whoever reads the files.
 */
export function createManagedStore(profileDir: string, artifact: Artifact, root: string) {
  check(isAbsolute(profileDir), 'profile-path-required');
  boxProfileKey(root, profileDir);
  const place = { root, profileDir };
  const isEnabled = knowsBoxes(artifact);

  const pending = () => exists(configJournalFile(profileDir));
  const canRecover = () => isEnabled && canRecoverChanges(place);
  const recover = () => isEnabled && recoverChanges(place);

  /** Never repairs, never writes. */
  function inspect(input?: ManagedApplyInput): StoreResult<'changed'> {
    if (!isEnabled) return { status: 'disabled' };
    if (pending()) return { status: 'recovery-required' };
    if (!input) return { status: 'unchanged' };
    const { changes, ...found } = buildCandidate(place, artifact, input);
    return { status: !changes ? 'blocked' : changesAnything(changes) ? 'changed' : 'unchanged', ...found };
  }

  function apply(input: ManagedApplyInput, current: () => boolean): StoreResult<'committed' | 'failed'> {
    if (!isEnabled) return { status: 'disabled' };
    if (!current()) return { status: 'blocked' };
    if (!recover()) return { status: 'recovery-required' };
    const { changes, ...found } = buildCandidate(place, artifact, input);
    if (!changes) return { status: 'blocked', ...found };
    return { status: changesAnything(changes) ? publishChanges(place, changes, current) : 'unchanged', ...found };
  }

  /** The connected box answers at another address. False unless the manifest still names `previous`. */
  function rememberBox(previous: DeviceBox, { address, serialNumber }: DeviceBox, current: () => boolean): boolean {
    if (!isEnabled || previous.serialNumber !== serialNumber || pending()) return false;
    try {
      const before = fileBytes(manifestFile(root));
      const stored = parseManifest(before);
      const known = connectedBox(stored);
      if (known?.address !== previous.address || known.serialNumber !== serialNumber) return false;
      const next = { ...stored, [stored.deviceBox ? 'deviceBox' : 'remembered']: { address, serialNumber } };
      // The entries of each profile follow at its next synchronisation, and are known by the old address until then.
      const bindings = isRecord(stored.profileBindings) ? Object.values(stored.profileBindings) : [next];
      for (const binding of bindings.filter(isRecord))
        if (binding.activeBoxSerial === serialNumber) binding.boxAddress ??= previous.address;
      swapFile(manifestFile(root), before, manifestBytes(next), current);
      return true;
    } catch {
      // The old address stands, and the caller says so.
      return false;
    }
  }

  /** Brings what this box wrote here to its present address, and takes out what it withdrew. True when something changed. */
  function follow({ address, serialNumber }: DeviceBox, isOffered: IsOffered, current: () => boolean): boolean {
    if (!isEnabled || pending() || profileOwnership(root, profileDir).activeBoxSerial !== serialNumber) return false;
    const { texts, changesTo } = readPresent(place, serialNumber, address);
    const configYaml = withoutWithdrawn(texts.configYaml, texts.binding, isOffered);
    const changes = changesTo({ ...texts, configYaml });
    return changesAnything(changes) && publishChanges(place, changes, current) === 'committed';
  }

  /** The user allows the connected box these offers, each in place of what it offered before under that name. */
  function allow(serial: string, offers: readonly AllowedOffer[], current: () => boolean): boolean {
    if (!isEnabled || pending()) return false;
    try {
      const before = fileBytes(manifestFile(root));
      const document = rootOwnership(parseManifest(before));
      if (connectedBox(document)?.serialNumber !== serial) return false;
      const others = readAllowed(root, serial).filter(({ part }) => !offers.some((it) => it.part === part));
      document.allowed = { boxSerialNumber: serial, offers: [...others, ...offers] };
      swapFile(manifestFile(root), before, manifestBytes(document), current);
      return true;
    } catch {
      // It is asked again.
      return false;
    }
  }

  return { pending, canRecover, recover, inspect, apply, rememberBox, follow, allow };
}

function changesAnything({ env, config, manifest }: Changes): boolean {
  return env.after !== undefined || !same(config.before, config.after) || !same(manifest.before, manifest.after);
}
