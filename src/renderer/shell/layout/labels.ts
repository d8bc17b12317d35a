/*
 * Makes the names under which profiles and connections are shown, with translated words where no
 * name is known.
 */
import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import { t } from '../../i18n/index.ts';

export function profileLabel(profiles: readonly ProfileSummary[], id: string): string {
  const name = profiles.find((profile) => profile.id === id)?.name;
  // An empty name counts as none, just like an unknown id.
  return name || t(id === 'default' ? 'agents.defaultTag' : 'agents.sectionProfile');
}

/** Where the engine runs, with the machine's name if it has one. */
export function connectionLabel(config: PublicConnectionConfig | undefined): string {
  if (!config || config.mode === 'local') return t('chat.draftConnectionLocal');
  const [kind, address] =
    config.mode === 'ssh'
      ? ['SSH', `ssh://${config.ssh?.host ?? ''}`]
      : [t('chat.draftConnectionRemote'), config.remoteUrl];
  // An ssh host "box" gives "SSH · box". URL.parse answers null instead of throwing, so an
  // unusable address leaves the kind alone.
  const host = URL.parse(address ?? '')?.hostname;
  return host ? `${kind} · ${host}` : kind;
}
