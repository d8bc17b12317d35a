import type { ProfileSummary } from '../../../../shared/engine/profiles.ts';
import { ProfileAvatar } from '../../../ui/index.ts';
import { type ChatRun, markOf } from '../../runs/index.ts';
import { MarkSign } from '../mark.tsx';

/** How a profile shows itself beside its conversations. Nothing for a profile that isn't known (yet). */
export type GetAppearance = (profile: string) => Pick<ProfileSummary, 'name' | 'color' | 'avatar'> | undefined;

interface RunAvatarProps {
  run: ChatRun;
  /** Its history is being read. */
  restoring?: boolean;
  getAppearance?: GetAppearance;
}

/** Whose conversation it is, or what there is to know of it now. */
export function RunAvatar({ run, restoring, getAppearance }: RunAvatarProps) {
  const mark = restoring ? 'running' : markOf(run);
  const { name = run.profile, color, avatar } = getAppearance?.(run.profile) ?? {};
  return (
    <span className="run-avatar">
      {mark ? <MarkSign mark={mark} /> : <ProfileAvatar name={name} color={color} avatar={avatar} size={18} />}
    </span>
  );
}
