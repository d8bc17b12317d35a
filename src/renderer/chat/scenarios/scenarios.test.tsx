/*
 * Checks the catalogue's search as a plain function, then the rendered session against real chat
 * tabs. The second test walks one session through editing, hiding, reopening and losing its draft,
 * so its steps build on each other and their order matters.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { createChatTabs } from '../tabs/index.ts';
import { filterWorkScenarios, WORK_SCENARIO_CATALOG } from './catalog.ts';
import { WorkScenariosSession } from './session.tsx';

// Unmounts what a test rendered, so that queries in the next one can't find it.
afterEach(cleanup);

// The cases cover a query of spaces within a category, a match regardless of case and outer
// spaces, a Chinese word in each language, an id that must not be searched, and a category that
// doesn't exist.
test.each([
  ['en', '  ', 'report-analysis', ['sales-review', 'data-script']],
  ['en', ' INFINITY ', null, ['data-script']],
  ['en', '会议', null, []],
  ['zh-CN', '会议', null, ['meeting-minutes']],
  ['en', 'office.', null, []],
  ['en', '', 'none', []],
] as const)('in %s, "%s" within %s', (locale, query, category, found) => {
  const ids = filterWorkScenarios(WORK_SCENARIO_CATALOG.scenarios, locale, query, category).map(({ id }) => id);
  // Compares the order too: the matches must come as the catalogue lists them.
  expect(ids).toEqual(found.map((slug) => `office.${slug}`));
});

test('an emptied instruction stays empty for the next opening, and a draft that has ended is not filled', async () => {
  stubApi();
  await setLocale('en');
  const tabs = createChatTabs({
    activeProfile: () => 'default',
    setActiveProfile() {},
    showChat() {},
    historyConnection: () => ({}),
    latestSession: async (id) => id,
    readHistory: async () => ({ items: [] }),
  });
  // Takes the draft of the first tab, which the new tabs are expected to have from the start.
  const [binding] = tabs.view().runs.map((run) => tabs.draftOf(run));
  if (!binding) throw new Error('no tab');
  const onPrepared = vi.fn();
  // A new `serial` stands for a new opening, while `visible` only hides the session and leaves it
  // mounted.
  const opening = (serial: number, visible = true) => (
    <WorkScenariosSession
      visible={visible}
      request={{
        serial,
        binding,
        scenarioId: 'office.sales-review',
        title: 'T',
        profileLabel: 'P',
        connectionLabel: 'C',
      }}
      onPrepared={onPrepared}
      onReturnToChat={() => {}}
    />
  );
  // Both look the element up at each call, because hiding the session removes the old ones from
  // the page.
  const editor = () => screen.getByLabelText<HTMLTextAreaElement>('Instructions for the assistant');
  const fill = () => screen.getByText<HTMLButtonElement>('Fill chat draft');

  // Empties the instruction, hides the session and opens the same scenario under serial 1. The
  // edit must still be '' and not fall back to the ready-made draft, as it would if empty were
  // taken for unedited.
  const { rerender } = render(opening(0));
  fireEvent.change(editor(), { target: { value: '' } });
  rerender(opening(0, false));
  rerender(opening(1));
  // Submitting the blank text must put the focus in the editor and prepare nothing.
  fireEvent.click(fill());
  expect(document.activeElement).toBe(editor());
  expect(onPrepared).not.toHaveBeenCalled();

  // The connection changes outside React's events, so `act` lets the resulting render finish
  // before the checks.
  act(() => tabs.drafts.changeConnection({}));
  expect(fill().disabled).toBe(true);
  // `getByText` throws when nothing matches, so the call is itself the check.
  screen.getByText(/The target chat has changed/);
});
