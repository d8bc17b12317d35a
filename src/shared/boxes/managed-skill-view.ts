export interface ManagedSkill {
  id: string;
  name: string;
  version: string;
}

/** The skills that a box shares with one profile, and how far the list can be trusted. */
export interface ManagedSkillView {
  state: 'failed' | 'none' | 'pending' | 'partial' | 'ready';
  rows: readonly ManagedSkill[];
  /** The connection to the box that the rows belong to; only for the active profile, with "partial" and "ready". */
  context?: string;
}

/** What the view needs of the box's status. */
interface SharedSkillsStatus {
  phase: string;
  profile: string;
  needsAddress: boolean;
  contextId?: string;
  sharedSkills?: readonly ManagedSkill[];
  otherSkills?: readonly ManagedSkill[];
  snapshot?: { features: { skills: { state: string } } };
}

/** What lies on the disk counts, however the last synchronisation ended. */
export function managedSkillView(status: SharedSkillsStatus, profile: string): ManagedSkillView {
  const { contextId: context, needsAddress, snapshot } = status;
  const isActive = status.profile === profile;
  // All profiles have the same box, so where the active one needs an address, another one has none either.
  if (!context || (!isActive && needsAddress)) return { state: needsAddress ? 'none' : 'pending', rows: [] };
  const skills = isActive ? status.sharedSkills : status.otherSkills;
  if (!skills) return { state: 'failed', rows: [] };
  const rows = [...new Map(skills.map((skill) => [skill.id, skill])).values()];
  if (!isActive) return { state: 'ready', rows }; // nothing is copied there
  const state = snapshot?.features.skills.state;
  if (rows.length === 0 && state !== 'partial') {
    if (needsAddress) return { state: 'none', rows };
    if (status.phase === 'syncing') return { state: 'pending', rows };
  }
  return { state: state === 'partial' ? 'partial' : 'ready', context, rows };
}
