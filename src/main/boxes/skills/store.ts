import { manifestFile } from '../../box-manifest/index.ts';
import { exists, holds, removeScratch } from '../disk.ts';
import { commitUpdate, examineUpdate, type ManifestImages } from './commit.ts';
import { listExchanged, prepareDisconnect, prepareExchange } from './disconnect.ts';
import { canRecoverSkills, recoverSkills } from './recovery.ts';
import { type SkillUpdate, skillJournalFile, stageFolder } from './update.ts';

type Refusal = 'blocked' | 'recovery-required' | 'unchanged';

export type SkillStore = ReturnType<typeof createSkillStore>;

/**
 * The shared skills of a data root. Their folders, the manifest and, at a disconnect, the profiles' files change
 * together or not at all. Hashing folders takes time, so its operations wait: a session runs them one at a time.
 */
export function createSkillStore(root: string) {
  const pending = () => exists(skillJournalFile(root));
  const canRecover = () => canRecoverSkills(root);
  const recover = () => recoverSkills(root);

  /** Whatever has moved since the update was prepared, it is refused alike. */
  const examine = (update: SkillUpdate) =>
    examineUpdate(root, update).then(
      (images) => images ?? ('unchanged' as const),
      () => 'blocked' as const,
    );

  /** Never repairs, never writes. */
  async function inspect(update?: SkillUpdate): Promise<Refusal | 'changed'> {
    if (pending()) return 'recovery-required';
    const found = update ? await examine(update) : 'unchanged';
    return typeof found === 'string' ? found : 'changed';
  }

  async function apply(update: SkillUpdate, current: () => boolean): Promise<Refusal | 'committed' | 'failed'> {
    if (!current()) return 'blocked';
    if (!(await recover())) return 'recovery-required';
    const found = await examine(update);
    if (found === 'unchanged') await discard(update);
    if (typeof found === 'string') return found;
    const isPublished = commits(update, found, current);
    const isSettled = await recover();
    // The profiles' files are new by then: the box is gone, even if its journal isn't.
    if (update.disconnect && holds(manifestFile(root), found.after)) return 'committed';
    if (!isSettled) return 'recovery-required';
    return isPublished ? 'committed' : 'failed';
  }

  function commits(update: SkillUpdate, images: ManifestImages, current: () => boolean): boolean {
    try {
      commitUpdate(root, update, images, current);
      return true;
    } catch {
      // The journal says how far it came.
      return false;
    }
  }

  /** Removes the update's stage, unless a journal needs it. */
  async function discard({ stage }: SkillUpdate): Promise<void> {
    if (!pending()) await removeScratch(stageFolder(root, stage));
  }

  return {
    pending,
    inspect,
    canRecover,
    recover,
    apply,
    discard,
    prepareDisconnect: (serial: string) => prepareDisconnect(root, serial),
    listExchanged: (serial: string) => listExchanged(root, serial),
    prepareExchange: (serial: string, profile: string) => prepareExchange(root, serial, profile),
  };
}
