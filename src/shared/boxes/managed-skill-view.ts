export interface ManagedSkill {
  id: string;
  name: string;
  version: string;
}

/** The skills that a box shares with one profile, and how far the list can be trusted. */
export interface ManagedSkillView {
  state: 'failed' | 'none' | 'pending' | 'partial' | 'ready';
  rows: readonly ManagedSkill[];
  /** The connection to the box that the rows belong to; only with "partial" and "ready". */
  context?: string;
}

/** What the view needs of the box's status. */
interface SharedSkillsStatus {
  phase: string;
  profile: string;
  needsAddress: boolean;
  contextId?: string;
  sharedSkills?: readonly ManagedSkill[];
  snapshot?: { features: { skills: { state: string } } };
}

/** What lies on the disk counts, however the last synchronisation ended. */
export function managedSkillView(status: SharedSkillsStatus, profile: string): ManagedSkillView {
  const { contextId: context, sharedSkills, snapshot } = status;
  // All profiles have the same box, so where the active one needs an address, another one has none either.
  if (status.profile !== profile || !context) return { state: status.needsAddress ? 'none' : 'pending', rows: [] };
  if (!sharedSkills) return { state: 'failed', rows: [] };
  const rows = [...new Map(sharedSkills.map((skill) => [skill.id, skill])).values()];
  const state = snapshot?.features.skills.state;
  if (rows.length === 0 && state !== 'partial') {
    if (status.needsAddress) return { state: 'none', rows };
    if (status.phase === 'syncing') return { state: 'pending', rows };
  }
  return { state: state === 'partial' ? 'partial' : 'ready', context, rows };
}
