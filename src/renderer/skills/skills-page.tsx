import { useEffect, useState } from 'react';
import type { PublicConnectionConfig } from '../../shared/engine/connection.ts';
import { useI18n } from '../i18n/index.ts';
import { Banner } from '../ui/index.ts';
import { failureText, rejection } from './failure-text.ts';
import { SshSkills } from './ssh/ssh-skills.tsx';
import { UnifiedSkills } from './unified/unified-skills.tsx';

interface SkillsPageProps {
  profile: string;
  visible: boolean;
  /** Another number each time that the managed skills are asked for. */
  managedEntry?: number;
}

/** The skills of a profile, as the engine's connection lets them be managed. */
export function SkillsPage(props: SkillsPageProps) {
  const { t } = useI18n();
  const known = useConnection();
  if (!known) return null;
  if ('failure' in known) return <Banner tone="bad">{failureText(rejection(known.failure))}</Banner>;
  const { mode, identityRevision: revision } = known;
  if (mode === 'remote') return <p className="soft">{t('skills.remoteUnavailable')}</p>;
  if (!revision) return <Banner tone="bad">{t('skills.connectionChanged')}</Banner>;
  if (mode === 'ssh') {
    return (
      <div className="stack">
        <p className="soft">{t('skills.sshScopeHint')}</p>
        {props.visible && (
          <SshSkills key={`${revision}:${props.profile}`} profile={props.profile} revision={revision} />
        )}
      </div>
    );
  }
  return <UnifiedSkills key={`${mode}:${revision}:${props.profile}`} {...props} revision={revision} />;
}

/** A change that is announced wins over the first reading, however late that is answered. */
function useConnection() {
  const [known, setKnown] = useState<PublicConnectionConfig | { failure: unknown }>();
  useEffect(() => {
    const stop = window.ostrelAPI.onConnectionConfigChanged((config) => setKnown(config as PublicConnectionConfig));
    window.ostrelAPI.getConnectionConfig().then(
      (read) => setKnown((announced) => announced ?? read),
      (failure) => setKnown((announced) => announced ?? { failure }),
    );
    return stop;
  }, []);
  return known;
}
