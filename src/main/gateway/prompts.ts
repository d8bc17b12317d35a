import type { AppWindow, Dialogs } from '../../platform/types.ts';
import { buildDialogHtml, type PasswordPageTexts } from '../../shared/engine/password-page.ts';
import { systemLocale, t } from '../../shared/i18n/index.ts';

/** Asks the user for what an agent needs. The text goes to the caller alone; it is empty when the user cancels. */
export function createGatewayPrompts(askPassword: Dialogs['password'], locale: () => string = systemLocale) {
  const say = (text: string, name?: string) => t(`desktop.password.${text}`, locale(), { name });
  let parent: () => AppWindow | null | undefined = () => undefined;

  async function ask(texts: PasswordPageTexts): Promise<string> {
    const window = parent();
    return (await askPassword({ ...(window && { window }), page: buildDialogHtml(texts, locale()) })) ?? '';
  }

  return {
    setGatewayPromptParent(getter: typeof parent): void {
      parent = getter;
    },
    promptSudoPassword: () =>
      ask({
        title: say('sudoTitle'),
        heading: say('sudoHeading'),
        text: say('sudoText'),
      }),
    promptSecretValue: (variable = '', prompt = '') =>
      ask({
        title: say('secretTitle'),
        heading: say(variable ? 'secretHeading' : 'unnamedSecretHeading', variable),
        text: prompt.trim() || say(variable ? 'secretText' : 'unnamedSecretText', variable),
      }),
  };
}
