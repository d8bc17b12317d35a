/*
 * Draws two bars for the session history: one narrows the list by source and ownership, the other
 * sums up the selection and offers to delete it. Neither keeps state of its own. They render what
 * the given state says and pass clicks on to the history object, so a change shows only once a new
 * state comes back down.
 */
import { useI18n } from '../../i18n/index.ts';
import { Button, Choice, Select } from '../../ui/index.ts';
import type { History } from './history.ts';
import { describeSelection } from './selection.ts';
import { sourceFilters } from './sources.ts';
import { type HistoryState, isSearching, ownershipFilters } from './state.ts';

export interface HistoryPartProps {
  history: History;
  state: HistoryState;
  /** The labels of all project folders that the rows belong to. */
  projects: ReadonlyMap<string, string>;
}

/**
 * The project list appears only under the "project" filter, and picking a folder sets that filter
 * again with the folder as second argument. A chosen folder that is absent from `projects` still
 * gets an option, labelled with its bare path, or the select would hold a value that none of its
 * options has. During a search the "history" source is labelled as all sources.
 */
export function Filters({ history, state, projects }: HistoryPartProps) {
  const { t } = useI18n();
  const { ownershipFilter, project } = state;
  return (
    <div className="tools filters">
      <fieldset aria-label={t('sessions.sourceFilter')}>
        {sourceFilters.map((source) => (
          <Button
            key={source}
            size="small"
            kind="quiet"
            aria-pressed={source === state.source}
            onClick={() => history.changeSourceFilter(source)}
          >
            {t(source === 'history' && isSearching(state) ? 'sessions.sourceAll' : `sessions.source.${source}`)}
          </Button>
        ))}
      </fieldset>
      <div className="ends">
        <Choice
          label={t('sessions.ownership.label')}
          value={ownershipFilter}
          options={ownershipFilters.map((value) => ({ value, label: t(`sessions.ownership.${value}`) }))}
          onChange={(filter) => history.changeOwnershipFilter(filter)}
        />
        {ownershipFilter === 'project' && (
          <Select
            aria-label={t('sessions.ownership.chooseProject')}
            value={project}
            onChange={(folder) => history.changeOwnershipFilter('project', folder)}
          >
            <option value="">{t('sessions.ownership.allProjects')}</option>
            {project && !projects.has(project) && <option value={project}>{project}</option>}
            {[...projects].map(([folder, label]) => (
              <option key={folder} value={folder}>
                {label}
              </option>
            ))}
          </Select>
        )}
      </div>
    </div>
  );
}

/**
 * Deleting depends on the count alone, while the toggle also waits for `pending` and needs at
 * least one entry in `chatIds`. Both history methods are handed over bare as click handlers, so
 * they must work without their `this`.
 */
export function SelectionBar({ history, state }: Omit<HistoryPartProps, 'projects'>) {
  const { t } = useI18n();
  const { pending, canSelect, chatIds, allChatsSelected, count, projectCount } = describeSelection(state);
  // A selected project conversation takes precedence: with a projectCount of 2 the count is shown
  // even if `chatIds` is empty. The hint to select singly needs a projectCount of 0, and otherwise
  // nothing follows the total.
  const remark =
    projectCount > 0
      ? t('sessions.selectedProjectCount', { count: projectCount })
      : canSelect && chatIds.length === 0 && t('sessions.ownership.selectProjectIndividually');
  return (
    <div className="ends">
      <span className="fill" role="status">
        <strong>{t('sessions.selectedCount', { count })}</strong>
        {remark && <span className="soft"> · {remark}</span>}
      </span>
      <Button
        size="small"
        kind="quiet"
        disabled={pending || chatIds.length === 0}
        onClick={history.toggleVisibleSelection}
      >
        {t(allChatsSelected ? 'sessions.clearVisible' : 'sessions.selectVisible')}
      </Button>
      <Button size="small" disabled={count === 0} onClick={history.requestDelete}>
        {t('sessions.deleteSelected')}
      </Button>
    </div>
  );
}
