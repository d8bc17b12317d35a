/** Finds the screens from the window itself: what the sidebar and its menu lead to, and the tabs and dialogs there. */
import type { Locator, Page } from 'playwright-core';

/** Called on each screen while it is shown. */
export type Look = (screen: string) => Promise<void>;

const nameOf = async (control: Locator) =>
  (await control.innerText()).trim().split('\n')[0] || ((await control.getAttribute('aria-label')) ?? '');

export async function visitScreens(page: Page, look: Look): Promise<void> {
  const sidebar = page.getByRole('navigation', { name: 'Quorvel' });

  async function visit(entry: Locator) {
    const screen = await nameOf(entry);
    await entry.click();
    await settle(page);
    if ((await page.getByRole('dialog').count()) > 0) await visitDialog(page, look, screen);
    else await visitTabs(page.locator('.sheet, .board'), look, screen);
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

/** Goes through the open dialog, and closes it. */
export async function visitDialog(page: Page, look: Look, screen: string, { sections = true } = {}): Promise<void> {
  const dialog = page.getByRole('dialog').first();
  await dialog.waitFor();
  await settle(page);
  const entries = sections ? await dialog.getByRole('navigation').getByRole('button').all() : [];
  if (entries.length === 0) await visitTabs(dialog, look, screen);
  for (const entry of entries) {
    await entry.click();
    await visitTabs(dialog, look, `${screen} › ${await nameOf(entry)}`);
  }
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
}

async function visitTabs(within: Locator, look: Look, screen: string): Promise<void> {
  await look(screen);
  await visitOpeners(within, look, screen);
  for (const tab of await within.locator('[role=tab]:visible:enabled').all()) {
    if (!(await tab.isVisible()) || (await tab.getAttribute('aria-selected')) === 'true') continue;
    await tab.click();
    const name = `${screen} › ${await nameOf(tab)}`;
    await look(name);
    await visitOpeners(within.getByRole('tabpanel'), look, name);
  }
}

/** Presses the buttons that most likely open a dialog, and looks at each that comes. */
async function visitOpeners(within: Locator, look: Look, screen: string): Promise<void> {
  const page = within.page();
  const layers = page.locator('[role=dialog], [role=alertdialog], [role=menu]');
  const open = await layers.count();
  const openers = within.locator(':scope:not([role=dialog]) > header .btn, .tools .btn, [aria-haspopup=dialog]');
  for (const opener of await openers.filter({ visible: true }).all()) {
    if (!(await opener.isVisible()) || !(await opener.isEnabled())) continue;
    const name = await nameOf(opener);
    await opener.click();
    await settle(page);
    if ((await layers.count()) === open) continue;
    await look(`${screen} › ${name}`);
    await page.keyboard.press('Escape');
    await layers.nth(open).waitFor({ state: 'detached' });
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
