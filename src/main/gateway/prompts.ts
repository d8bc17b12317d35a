import type { AppWindow, Dialogs } from '../../platform/types.ts';
import { buildDialogHtml, type PasswordPageTexts } from '../../shared/engine/password-page.ts';

/** Asks the user for what an agent needs. The text goes to the caller alone; it is empty when the user cancels. */
export function createGatewayPrompts(askPassword: Dialogs['password']) {
  let parent: () => AppWindow | null | undefined = () => undefined;

  async function ask(texts: PasswordPageTexts): Promise<string> {
    const window = parent();
    return (await askPassword({ ...(window && { window }), page: buildDialogHtml(texts) })) ?? '';
  }

  return {
    setGatewayPromptParent(getter: typeof parent): void {
      parent = getter;
    },
    promptSudoPassword: () =>
      ask({
        title: 'Administrator Password Required',
        heading: 'Quorvel needs your sudo password',
        text: 'An agent command needs administrator (sudo) access to continue. Your password is sent only to the local sudo prompt and is never stored.',
      }),
    promptSecretValue: (variable = '', prompt = '') =>
      ask({
        title: 'Secret Required',
        heading: variable ? `Quorvel needs a value for ${variable}` : 'Quorvel needs a secret value',
        text: prompt.trim() || `The agent is requesting a value for ${variable || 'a secret'}.`,
      }),
  };
}
