import { Bundles } from './bundles/bundles.tsx';
import { SkillsPage } from './skills-page.tsx';
import './skills.css';

export interface DiscoverProps {
  profile: string;
  visible: boolean;
  activeTab: string;
  managedSkillEntry?: number;
}

/** Both tabs stay mounted: a search outlives a look at the bundles, and an import a look at the skills. */
export default function Discover({ profile, visible, activeTab, managedSkillEntry }: DiscoverProps) {
  const showsBundles = activeTab === 'extensions';
  return (
    <>
      <div className="stack skills" hidden={showsBundles}>
        <SkillsPage profile={profile} visible={visible && !showsBundles} managedEntry={managedSkillEntry} />
      </div>
      <div className="stack skills" hidden={!showsBundles}>
        <Bundles key={profile} profile={profile} visible={visible && showsBundles} />
      </div>
    </>
  );
}
