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
  snapshot?: { box: { serialNumber: string }; skills?: ManagedSkill[]; features: { skills: { state: string } } };
}

export function managedSkillView(status: SharedSkillsStatus, profile: string): ManagedSkillView {
  const { phase, contextId: context, snapshot } = status;
  if (phase === 'failed') return { state: 'failed', rows: [] };
  const isOurs = status.profile === profile;
  if (isOurs && phase === 'idle' && status.needsAddress) return { state: 'none', rows: [] };
  const feature = snapshot?.features.skills.state;
  const isConfirmed = isOurs && phase === 'ready' && (feature === 'configured' || feature === 'partial');
  if (!isConfirmed || !context || !snapshot?.box.serialNumber || !snapshot.skills)
    return { state: 'pending', rows: [] };
  const rows = [...new Map(snapshot.skills.map((skill) => [skill.id, skill])).values()];
  return { state: feature === 'partial' ? 'partial' : 'ready', context, rows };
}
