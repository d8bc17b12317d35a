import { useState } from 'react';
import type { Source } from './lists.ts';
import { ShownSkills, type View } from './shown-skills.tsx';

interface UnifiedSkillsProps {
  profile: string;
  revision: string;
  visible: boolean;
  managedEntry?: number;
}

/** The skills of the local engine. Hiding the page drops all that it read and waits for; what the user set stays. */
export function UnifiedSkills({ profile, revision, visible, managedEntry }: UnifiedSkillsProps) {
  const source: Source = managedEntry === undefined ? 'all' : 'managed';
  const [view, setView] = useState<View>({ search: '', source, importOpen: false });
  const [entry, setEntry] = useState(managedEntry);
  if (entry !== managedEntry) {
    setEntry(managedEntry);
    setView({ ...view, source });
  }
  if (!visible) return null;
  return (
    <ShownSkills
      key={profile}
      profile={profile}
      revision={revision}
      view={view}
      onView={(changes) => setView({ ...view, ...changes })}
    />
  );
}
