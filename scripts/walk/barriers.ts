/** What bars people with a screen reader, a keyboard or weak eyes from using the screen as it stands. */
import axe from 'axe-core';
import type { Page } from 'playwright-core';

const OTHER_THEMES = ['dark', 'github-light', 'solarized-light'];

export async function findBarriers(page: Page): Promise<string[]> {
  // As a tag in the page, the policy for scripts would refuse it.
  if (!(await page.evaluate(() => 'axe' in globalThis))) await page.evaluate(axe.source);
  const results = await page.evaluate(async (themes) => {
    const { run } = (globalThis as unknown as { axe: typeof axe }).axe;
    const { dataset, style } = document.documentElement;
    const chosen = dataset.theme;
    const found = [await run({ resultTypes: ['violations'] })];
    style.cssText += '--quick: 0s; --calm: 0s'; // no colour on its way to another
    for (const other of themes) {
      dataset.theme = other;
      found.push(await run({ runOnly: ['color-contrast'], resultTypes: ['violations'] }));
    }
    if (chosen) dataset.theme = chosen;
    else delete dataset.theme;
    style.removeProperty('--quick');
    style.removeProperty('--calm');
    return found.map(({ violations }) => violations);
  }, OTHER_THEMES);
  const barriers = results.flatMap((violations, index) =>
    violations
      .filter(({ impact }) => impact === 'critical' || impact === 'serious')
      .flatMap(({ id, nodes }) =>
        nodes.map(({ target }) => `${id}${index > 0 ? ` (${OTHER_THEMES[index - 1]})` : ''}: ${target.join(' ')}`),
      ),
  );
  return [...new Set(barriers)];
}
