import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useUnsavedForm } from '../../ui/index.ts';
import type { DraftBinding } from '../drafts/index.ts';
import { copyLanguage, WORK_SCENARIO_CATALOG } from './catalog.ts';
import { ScenarioDialog } from './dialog.tsx';
import { type ScenarioFilter, ScenarioList } from './list.tsx';
import type { WorkScenarioRequest } from './types.ts';
import { useFill } from './use-fill.ts';
import './scenarios.css';

interface WorkScenariosSessionProps {
  /** Hidden, it keeps the search and the edits. */
  visible: boolean;
  request: WorkScenarioRequest | null;
  /** That draft now holds the text. */
  onPrepared(binding: DraftBinding): void;
  onReturnToChat(): void;
  /** The user left a scenario's details. */
  onClose?(): void;
}

/** The scenarios to choose from, and the open one. There is one for the life of the window. */
export function WorkScenariosSession({
  visible,
  request,
  onPrepared,
  onReturnToChat,
  onClose,
}: WorkScenariosSessionProps) {
  const locale = copyLanguage(useI18n().locale);
  const [filter, setFilter] = useState<ScenarioFilter>({ query: '', categoryId: null });
  const [chosen, setChosen] = useState({ serial: request?.serial, id: request?.scenarioId });
  const selected = chosen.serial === request?.serial ? chosen.id : request?.scenarioId;
  const select = (id: string | null) => setChosen({ serial: request?.serial, id });
  const [edits, setEdits] = useState<Readonly<Record<string, string>>>({});
  useUnsavedForm(visible && edits[selected ?? ''] !== undefined); // Nobody is asked about what nothing shows.
  const filling = useFill(request, (binding) => {
    select(null);
    onPrepared(binding);
  });

  if (!visible) return null;
  const scenario = WORK_SCENARIO_CATALOG.scenarios.find(({ id }) => id === selected);
  return (
    <>
      <ScenarioList locale={locale} filter={filter} onFilter={setFilter} onOpenScenario={select} />
      {scenario && (
        <ScenarioDialog
          locale={locale}
          scenario={scenario[locale]}
          text={edits[scenario.id] ?? scenario[locale].draft}
          onEdit={(text) => setEdits({ ...edits, [scenario.id]: text })}
          filling={filling}
          onReturnToChat={onReturnToChat}
          onBack={() => {
            select(null);
            onClose?.();
          }}
        />
      )}
    </>
  );
}
