/*
 * Puts the skills and the bundles side by side and hides one of them by `activeTab`. Each gets a
 * `visible` that is true only while the whole page is shown and its own tab is the active one, so
 * a tab that is mounted but hidden can tell. Over SSH an empty state stands in for the bundles.
 */
import type { ConnectionMode } from '../../shared/engine/connection.ts';
import { useI18n } from '../i18n/index.ts';
import { classes, Empty, KEEPS_FOCUS } from '../ui/index.ts';
import { Bundles } from './bundles/bundles.tsx';
import { SkillsPage } from './skills-page.tsx';
import './skills.css';

interface DiscoverProps {
  profile: string;
  visible: boolean;
  activeTab: string;
  mode?: ConnectionMode;
  managedSkillEntry?: number;
}

/** Both tabs stay mounted: a search outlives a look at the bundles, and an import a look at the skills. */
export default function Discover({ profile, visible, activeTab, mode, managedSkillEntry }: DiscoverProps) {
  const { t } = useI18n();
  // Any value but 'extensions' shows the skills, an unknown one included.
  const showsBundles = activeTab === 'extensions';
  return (
    <>
      <div className={classes('stack skills', KEEPS_FOCUS)} hidden={showsBundles}>
        <SkillsPage profile={profile} visible={visible && !showsBundles} managedEntry={managedSkillEntry} />
      </div>
      <div className="stack skills" hidden={!showsBundles}>
        {mode === 'ssh' ? (
          <Empty icon="package" title={t('remote.ssh.noBundles')}>
            {t('remote.ssh.noBundlesHint')}
          </Empty>
        ) : (
          <Bundles key={profile} profile={profile} visible={visible && showsBundles} />
        )}
      </div>
    </>
  );
}
