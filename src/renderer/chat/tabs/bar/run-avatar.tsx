import type { ProfileSummary } from '../../../../shared/engine/profiles.ts';
import { ProfileAvatar, Spinner } from '../../../ui/index.ts';
import type { ChatRun } from '../../runs/index.ts';

/** How a profile shows itself beside its conversations. Nothing for a profile that isn't known (yet). */
export type GetAppearance = (profile: string) => Pick<ProfileSummary, 'name' | 'color' | 'avatar'> | undefined;

export function RunAvatar({
  run,
  busy,
  getAppearance,
}: {
  run: ChatRun;
  busy: boolean;
  getAppearance?: GetAppearance;
}) {
  const { name = run.profile, color, avatar } = getAppearance?.(run.profile) ?? {};
  return (
    <span className="run-avatar">
      {busy ? <Spinner /> : <ProfileAvatar name={name} color={color} avatar={avatar} size={18} />}
    </span>
  );
}
