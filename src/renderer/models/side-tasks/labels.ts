/*
 * Gives each side task the translation keys of its name and hint, and an icon, in one table that
 * both the task cards and the dialog's title read.
 */
import type { AuxSlot } from '../../../shared/models/auxiliary-tasks.ts';
import type { IconName } from '../../ui/index.ts';

interface TaskLabel {
  name: string;
  hint: string;
  icon: IconName;
}

/**
 * Derives both keys from one name: `label('Mcp', 'plug')` yields `constants.auxiliaryMcp` and
 * `constants.auxiliaryMcpHint`, so a new task needs both texts.
 */
const label = (name: string, icon: IconName): TaskLabel => ({
  name: `constants.auxiliary${name}`,
  hint: `constants.auxiliary${name}Hint`,
  icon,
});

export const TASK_LABELS: Readonly<Record<AuxSlot, TaskLabel>> = {
  vision: label('Vision', 'eye'),
  web_extract: label('WebExtract', 'globe'),
  compression: label('Compression', 'package'),
  skills_hub: label('SkillsHub', 'puzzle'),
  approval: label('Approval', 'shield'),
  mcp: label('Mcp', 'plug'),
  title_generation: label('TitleGeneration', 'file'),
  triage_specifier: label('TriageSpecifier', 'filter'),
  kanban_decomposer: label('KanbanDecomposer', 'board'),
  profile_describer: label('ProfileDescriber', 'user'),
  curator: label('Curator', 'folder'),
};
