/*
 * Carries out what a session does to a data root: start, apply, disconnect, and letting other
 * profiles follow a box. Changes go through `admitted`, which holds the caller's admission while
 * the work runs, and a journal left by an earlier run is settled by `retireAndRecover` or refuses
 * the operation. The session can end during any wait, so `current` is asked again afterwards and
 * handed on to the stores. `apply` and `start` also note their progress in the trace they are
 * given.
 */
import { join, resolve } from 'node:path';
import { fieldsOf, listOf } from '../../../shared/record.ts';
import { checkedManifest, type DeviceBox, profileOwnership } from '../../box-manifest/index.ts';
import { isLink } from '../disk.ts';
import type { IsOffered } from '../planner/models.ts';
import type { SkillStore } from '../skills/store.ts';
import { profileFolder } from '../skills/update.ts';
import type { ManagedApplyInput, ModelOffer } from '../store/candidate.ts';
import { createManagedStore, type ManagedStore } from '../store/store.ts';
import { lacksModel, withoutExcess } from '../sync/most-models.ts';
import { parseHello } from '../wire/hello.ts';
import type { ApplyTrace } from './diagnostic.ts';
import { foldersWithJournal, profileFolders, removeStaleStages } from './leftovers.ts';
import type { Admission, ManagedSessionOptions, SessionResult, SessionStatus } from './types.ts';

/** The steps of a session's operations. Each wait is followed by the question whether the session still lives. */
export function createOperations(options: ManagedSessionOptions, store: ManagedStore, current: () => boolean) {
  const { identityRoot: root, artifact, skillStore, retireRuntimes, beginAdoption, beginUpdate } = options;

  /** Journals behind a link couldn't be found, nor safely followed. */
  const hasLinkedProfiles = () => isLink(join(root, 'profiles'));
  const needsRecovery = () => foldersWithJournal(root).length > 0 || (skillStore?.pending() ?? false);

  /** Nothing when the engine's processes are gone, else why the operation ends. */
  async function retire(stop: typeof retireRuntimes): Promise<SessionStatus | undefined> {
    const isClean = await stop();
    // Asked before the answer is looked at: a session that ended meanwhile is `stopped`, whether
    // or not the engines went cleanly.
    if (!current()) return 'stopped';
    return isClean ? undefined : 'runtime-not-clean';
  }

  // Undefined means that the work may go on. The order is to ask whether each journal can be
  // recovered, then stop the engines, then recover, so that no files change under a running
  // engine.
  async function retireAndRecover(trace: ApplyTrace): Promise<SessionStatus | undefined> {
    trace.stage = 'recovery';
    const stores = foldersWithJournal(root).map((folder) => createManagedStore(folder, artifact, root));
    // No engine is stopped for a journal that stays as it is.
    const isHopeful = stores.every((it) => it.canRecover()) && (await skillStore?.canRecover()) !== false;
    if (!isHopeful) return 'recovery-required';
    trace.stage = 'retire';
    const refusal = await retire(retireRuntimes);
    if (refusal) return refusal;
    trace.stage = 'recovery';
    const areProfilesWhole = stores.every((it) => it.recover());
    // The first profile that fails ends the recovery: `every` stops there, and the skills aren't
    // tried. A missing skill store gives undefined, which doesn't count as a failure.
    if (!areProfilesWhole || (await skillStore?.recover()) === false) return 'recovery-required';
    return current() ? undefined : 'stopped';
  }

  // Without `begin` the work runs unguarded; a `begin` that yields no release means that the
  // engines are busy. Once granted, the release is called even if the work throws.
  async function admitted(
    begin: (() => Admission) | undefined,
    work: () => Promise<SessionResult>,
  ): Promise<SessionResult> {
    if (!current()) return { status: 'stopped' };
    const release = begin ? await begin() : () => {};
    if (!release) return { status: 'runtime-busy' };
    try {
      // The wait for admission can be long, so the session may have ended before its turn came.
      return current() ? await work() : { status: 'stopped' };
    } finally {
      release();
    }
  }

  async function start(trace: ApplyTrace): Promise<SessionResult> {
    if (hasLinkedProfiles()) return { status: 'blocked' };
    const refusal = needsRecovery() ? await retireAndRecover(trace) : undefined;
    if (refusal) return { status: refusal };
    // Reached only when no journal is left to recover, as recovery may still need the stages that
    // are removed here.
    if (skillStore) await removeStaleStages(root);
    return { status: current() ? 'ready' : 'stopped' };
  }

  // Inspects settings and skills first, and asks for admission only if there is something to write
  // or recover. Input with skills is refused when there is no store to take them.
  async function apply(input: ManagedApplyInput, trace: ApplyTrace): Promise<SessionResult> {
    if ((input.skills && !skillStore) || hasLinkedProfiles()) return { status: 'blocked' };
    // Each stage is set before its step, so that a throw is logged under the step that caused it.
    trace.stage = 'preflight-store';
    const { status, ...found } = store.inspect(input);
    Object.assign(trace, { stage: 'preflight-skills', store: status, rejection: found.rejection });
    trace.skills = (await skillStore?.inspect(input.skills)) ?? 'unchanged';
    if (!current()) return { status: 'stopped' };
    if (status === 'blocked' || trace.skills === 'blocked') return { status: 'blocked', ...found };

    const mustRecover = needsRecovery();
    // An ordinary update leaves the engines running. As soon as a journal waits, the apply takes
    // the way of an adoption instead, which stops them.
    const isOrdinary = beginUpdate !== undefined && !mustRecover;
    // After an ordinary update the engines may still run on the old settings. While that adoption
    // is pending, `committed` and `unchanged` both become `saved`; other answers pass as they are.
    const told = (result: SessionResult): SessionResult => {
      const isWritten = result.status === 'committed' || result.status === 'unchanged';
      return isOrdinary && isWritten && options.runtimeAdoption?.() === 'pending'
        ? { ...result, status: 'saved' }
        : result;
    };
    // A waiting journal rules out this shortcut, since the unchanged files could be the half of a
    // broken write.
    if (!mustRecover && status === 'unchanged' && trace.skills === 'unchanged') return told({ status, ...found });

    trace.stage = 'admission';
    return admitted(isOrdinary ? beginUpdate : beginAdoption, async () => {
      trace.stage = 'recovery';
      // An ordinary write stops no engine, so it may not recover a journal that has appeared meanwhile.
      const refusal = isOrdinary ? needsRecovery() && 'recovery-required' : await retireAndRecover(trace);
      return refusal ? { status: refusal } : told(await commit(input, trace));
    });
  }

  async function commit(input: ManagedApplyInput, trace: ApplyTrace): Promise<SessionResult> {
    trace.stage = 'commit-store';
    const result = store.apply(input, current);
    Object.assign(trace, { store: result.status, rejection: result.rejection });
    // The skills follow only when the settings are in place, so a refused or failed store leaves
    // them alone.
    if (!input.skills || !skillStore || !['committed', 'unchanged'].includes(result.status)) return result;
    trace.stage = 'commit-skills';
    const status = await skillStore.apply(input.skills, current);
    trace.skills = status;
    // The skills' status wins unless they had nothing to do: settings `unchanged` with skills
    // `committed` gives `committed`.
    return status === 'unchanged' ? result : { ...result, status };
  }

  async function disconnect(serial: string): Promise<SessionResult> {
    if (!skillStore || hasLinkedProfiles()) return { status: 'blocked' };
    if (needsRecovery()) return { status: 'recovery-required' };
    const { beginDisconnect = beginAdoption, retireDisconnectedProfiles = retireRuntimes } = options;
    // Prepared before admission, because the plan names the profiles to be admitted and stopped.
    // It is discarded at the end, whatever the outcome.
    const plan = await skillStore.prepareDisconnect(serial);
    const { profiles } = plan.disconnect;
    try {
      // `&&` keeps a missing `beginDisconnect` undefined, which `admitted` takes as no admission
      // needed; a wrapper function would hide that.
      return await admitted(beginDisconnect && (() => beginDisconnect(profiles)), async () => {
        const refusal = await retire(() => retireDisconnectedProfiles(profiles));
        // A journal can have appeared while the engines were stopping, so the earlier question is
        // put again.
        if (refusal || needsRecovery()) return { status: refusal ?? 'recovery-required' };
        const status = await skillStore.apply(plan, current);
        if (status === 'committed') options.onDisconnect?.(profiles);
        return { status };
      });
    } finally {
      await skillStore.discard(plan);
    }
  }

  /**
   * What of an offer a profile needs that names a model of the box and has no row for it: the box had withdrawn it for a
   * moment, or another one was here. Nothing when it lacks none, or can't be read now.
   */
  function lackedBy(folder: string, { hello, ...offer }: ModelOffer): ManagedApplyInput | undefined {
    try {
      const [binding, parsed] = [checkedManifest(profileOwnership(root, folder)), parseHello(hello)];
      if (!lacksModel(folder, binding, parsed)) return undefined;
      const input = { ...offer, hello: withoutExcess(hello, parsed, folder, binding) };
      // Only a plan that would change something counts as lacking, so `follow` doesn't ask for
      // admission in vain.
      return createManagedStore(folder, artifact, root).inspect(input).status === 'changed' ? input : undefined;
    } catch {
      return undefined; // The health page names the file.
    }
  }

  /** Notes in `changed` the folders whose settings are others now. */
  async function follow(
    box: DeviceBox,
    isOffered: IsOffered,
    changed: string[],
    offer?: ModelOffer,
  ): Promise<SessionResult> {
    if (!skillStore || hasLinkedProfiles() || needsRecovery()) return { status: 'blocked' };
    // The session's own profile is left to `apply`. Resolving both paths keeps a different
    // spelling of the same folder from slipping through.
    const others = profileFolders(root).filter((folder) => resolve(folder) !== resolve(options.profileDir));
    const stale = others.filter((folder) => {
      const { activeBoxSerial, boxAddress, models } = profileOwnership(root, folder);
      const groups = listOf(models).map((owner) => fieldsOf(owner).groupKey as string | null);
      const isAsOffered = boxAddress === box.address && groups.every(isOffered);
      // Only profiles on this very box can be stale: its address has changed, or one of their
      // groups is no longer offered. Without models, `every` holds and the address alone decides.
      return activeBoxSerial === box.serialNumber && !isAsOffered;
    });
    const exchanged = skillStore.listExchanged(box.serialNumber);
    const isLacking = (folder: string) => offer !== undefined && lackedBy(folder, offer) !== undefined;
    if (stale.length + exchanged.length === 0 && !others.some(isLacking)) return { status: 'unchanged' };
    return admitted(beginUpdate, async () => {
      /** A profile that can't be read now follows later, and keeps no other from it. */
      async function take(folder: string, follows: () => boolean | Promise<boolean>): Promise<void> {
        // `Promise.try` turns a synchronous throw into a rejection too, so one `catch` serves both
        // kinds of `follows`.
        const isChanged = await Promise.try(follows).catch(({ name }) => {
          console.warn('[intranet] a profile stays as it was:', name);
          return false;
        });
        if (isChanged && !changed.includes(folder)) changed.push(folder);
      }
      for (const folder of stale)
        await take(folder, () => createManagedStore(folder, artifact, root).follow(box, isOffered, current));
      for (const profile of exchanged)
        await take(profileFolder(root, profile), () => exchange(skillStore, box, profile));
      for (const folder of others) {
        // Asked again under admission, since the files may have changed during the wait or in the
        // two loops before.
        const lacked = offer && lackedBy(folder, offer);
        if (lacked)
          await take(
            folder,
            () => createManagedStore(folder, artifact, root).apply(lacked, current).status === 'committed',
          );
      }
      // Says that the round was carried out, even if a profile was skipped. Which ones really
      // changed stands in `changed`.
      return { status: 'committed' };
    });
  }

  /** Takes out of one profile what the boxes before this one have left. */
  async function exchange(store: SkillStore, { serialNumber }: DeviceBox, profile: string): Promise<boolean> {
    const plan = await store.prepareExchange(serialNumber, profile);
    const status = await store.apply(plan, current).finally(() => store.discard(plan));
    return status === 'committed';
  }

  return { start, apply, disconnect, follow, needsRecovery };
}
