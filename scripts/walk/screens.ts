/** Finds the screens from the window itself: what the sidebar and its menu lead to, and the sections and tabs there. */
import type { Locator, Page } from 'playwright-core';

/** Called on each screen while it is shown. */
export type Look = (screen: string) => Promise<void>;

const nameOf = async (control: Locator) => (await control.innerText()).trim().split('\n')[0] ?? '';

export async function visitScreens(page: Page, look: Look): Promise<void> {
  const sidebar = page.getByRole('navigation', { name: 'Quorvel' });
  const dialog = page.getByRole('dialog');

  async function visitTabs(screen: string, within: Locator) {
    await look(screen);
    for (const tab of await within.locator('[role=tab]:visible').all()) {
      if (!(await tab.isVisible()) || (await tab.getAttribute('aria-selected')) === 'true') continue;
      await tab.click();
      await look(`${screen} › ${await nameOf(tab)}`);
    }
  }

  async function visit(entry: Locator) {
    const screen = await nameOf(entry);
    await entry.click();
    await settle(page);
    if ((await dialog.count()) === 0) return visitTabs(screen, page.locator('.sheet, .board'));
    const sections = await dialog.getByRole('navigation').getByRole('button').all();
    if (sections.length === 0) await visitTabs(screen, dialog);
    for (const section of sections) {
      await section.click();
      await visitTabs(`${screen} › ${await nameOf(section)}`, dialog);
    }
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
  }

  const menu = sidebar.locator('.foot [aria-haspopup=menu]').last();
  // The list of conversations comes last, and moves what stands below it.
  await sidebar.locator('.session').first().waitFor();
  for (const entry of await sidebar
    .locator('button.row:is([aria-haspopup=dialog], :not([aria-expanded])), .session > button:first-of-type')
    .all())
    await visit(entry);

  // Above the last line of the menu stand the profiles, which lead to no screen.
  const entries = page.locator('[role=separator] ~ [role=menuitem]:not(:has(~ [role=separator]))');
  await menu.click();
  await look(await nameOf(menu));
  const count = await entries.count();
  for (let index = 0; index < count; index++) {
    if (index > 0) await menu.click();
    await visit(entries.nth(index));
  }
}

/** Until the page has been still for a moment: what loads has come, and what slides has arrived. */
export function settle(page: Page): Promise<void> {
  return page.evaluate(async () => {
    let before = '';
    for (let round = 0; round < 20; round++) {
      await new Promise((resolve) => setTimeout(resolve, 200));
      const now = document.body.textContent;
      if (now === before && !document.querySelector('.skeleton')?.checkVisibility()) return;
      before = now;
    }
  });
}
