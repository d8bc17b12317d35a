/*
 * Runs the banner, the page and its store against a stubbed `window.ostrelAPI`, so what is tested
 * is how reports are chosen, not how they are made. Reports reach the components as the reply to a
 * read or as a window event, and `ranAt` settles which of two is newer. Small numbers such as 1, 5
 * and 7 stand for times here, as only their order counts.
 */
import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test } from 'vitest';
import type { ConfigHealthIssue, ConfigHealthReport } from '../../shared/engine/config-health.ts';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { raise } from '../window-events.ts';
import { ConfigHealth, ConfigHealthBanner, createHealthPage } from './index.ts';

/**
 * The cast lets made-up codes such as 'A' pass as findings. Only warnings are counted in the
 * summary: with 'info' all three counts stay 0.
 */
function report(ranAt: number, codes: string[], profile = 'work', severity = 'warning'): ConfigHealthReport {
  const issues = codes.map(
    (code) =>
      ({
        code,
        severity,
        message: `About ${code}`,
        locations: [],
        autoFixable: true,
        fixDescription: 'Mend it',
      }) as unknown as ConfigHealthIssue,
  );
  return {
    ranAt,
    profile,
    issues,
    summary: { errors: 0, warnings: severity === 'warning' ? codes.length : 0, infos: 0 },
  };
}
const banner = () => screen.queryByRole('status')?.textContent;
/**
 * The async `act` lets the stubbed replies settle before a test looks at the screen.
 */
const show = (page: React.ReactNode) => act(async () => render(page));
const publish = (news: ConfigHealthReport) => act(async () => void raise('ostrel-config-health-updated', news));

// A dismissal is kept in `localStorage` and would hide the banner in later tests. The expected
// texts are English.
beforeEach(() => {
  localStorage.clear();
  setLocale('en');
});

// Expected texts run into the button's label, since `textContent` sets nothing between elements.
// With TOLD and A the banner counts 1 warning although the summary holds 2: what `toldBelow` names
// is left out.
test.each([
  ['notes only', report(1, ['A'], 'work', 'info'), undefined],
  ["another profile's", report(1, ['A'], 'home'), undefined],
  ['the key alone', report(1, ['EMPTY_API_SERVER_KEY']), 'API Server Key is not set — chat will fail.Set now'],
  ['what the chat tells itself', report(1, ['TOLD']), undefined],
  ['that and more', report(1, ['TOLD', 'A']), 'Configuration problems found: 1 warning.'],
  ['the key and more', report(1, ['A', 'EMPTY_API_SERVER_KEY']), 'Configuration problems found: 2 warnings.Set now'],
])('the banner for %s', async (_, reply, text) => {
  stubApi({ getConfigHealth: () => reply });
  await show(<ConfigHealthBanner profile="work" toldBelow="TOLD" />);
  expect(banner()).toBe(text);
});

test('a dismissed report stays away, an older one never comes, a newer one does', async () => {
  localStorage.setItem('ostrel-config-health-dismissed', '{"profile": "work", "ranAt": 5}');
  stubApi({ getConfigHealth: () => report(5, ['A']) });
  await show(<ConfigHealthBanner profile="work" />);
  expect(banner()).toBeUndefined();
  // Report 7 is newer than the dismissed 5 and shows. Report 6 comes later but is older than the 7
  // now held; were it taken, its empty list would remove the banner.
  await publish(report(7, ['A', 'B']));
  await publish(report(6, []));
  expect(banner()).toContain('2 warnings');
});

test('a key that did not come into force says so, and stays typed', async () => {
  const { asked } = stubApi({ getConfigHealth: () => report(1, ['EMPTY_API_SERVER_KEY']), setEnv: () => false });
  await show(<ConfigHealthBanner profile="work" />);
  await userEvent.click(screen.getByText('Set now'));
  // The keys go to whatever has the focus, so this also needs the dialog to focus its field. The
  // blanks around the key are cut off only in the call.
  await userEvent.keyboard(' secret {Enter}');
  expect(asked).toHaveBeenCalledWith('setEnv', ['API_SERVER_KEY', 'secret', 'work']);
  expect(screen.getByRole('alert').textContent).toContain('not in force');
  expect(screen.getByDisplayValue('secret')).toBeDefined();
});

test('a fix that no new audit confirms is no success', async () => {
  stubApi({
    getConfigHealth: () => report(2, ['A']),
    autofixConfigIssue: () => ({ ok: true, message: 'Mended' }),
    // The audit after the fix is dated 1, older than the 2 on screen, so it is refused as
    // outdated. The fix's own `ok` must then not show, and finding A stays.
    rerunConfigHealth: () => report(1, []),
  });
  await show(<ConfigHealth page={createHealthPage('work')} />);
  await userEvent.click(screen.getByText('Fix'));
  expect(screen.getByRole('alert').textContent).toMatch(/could not confirm.*report-outdated.*last successful check/);
  expect([screen.queryByText('Mended'), screen.queryAllByText('About A').length]).toEqual([null, 1]);
});

test('only the latest read counts', async () => {
  const slow = Promise.withResolvers<ConfigHealthReport>();
  stubApi({ getConfigHealth: () => slow.promise, rerunConfigHealth: () => report(1, []) });
  const page = createHealthPage('work');
  const first = page.read('load');
  await page.read('rerun');
  // Both reports are dated 1, so the age check would let this one in. Only the newer `begin` of
  // the rerun keeps the slow reply out.
  slow.resolve(report(1, ['A']));
  expect([await first, page.get().report?.issues]).toEqual([false, []]);
});
