/*
 * Asks the user for a sudo password or a secret value in a password window and hands the typed
 * text back to the page. The handler builder ties the prompts to the main window and picks one by
 * the kind of the request. Both prompts read the connection settings anew each time; if the engine
 * runs on another machine, they also say where the value goes, and warn when the way there isn't
 * encrypted.
 */
import type { chatChannels } from '../../bridge/channels/chat.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { AppWindow, Dialogs } from '../../platform/types.ts';
import { buildDialogHtml, type PasswordPageTexts } from '../../shared/engine/password-page.ts';
import { normaliseRemoteUrl } from '../../shared/engine/remote-url.ts';
import { systemLocale, t, type Values } from '../../shared/i18n/index.ts';
import { getConnectionConfig } from '../engine-files/index.ts';

/** Asks the user for what an agent needs. The text goes to the caller alone; it is empty when the user cancels. */
function createGatewayPrompts(askPassword: Dialogs['password'], locale: () => string = systemLocale) {
  const say = <Text extends string>(text: Text, values?: Values) => t(`desktop.password.${text}`, locale(), values);
  // Kept as a getter and called for each prompt, so a main window that is opened or replaced later
  // is the one used.
  let parent: () => AppWindow | null | undefined = () => undefined;

  async function ask(texts: PasswordPageTexts): Promise<string> {
    const window = parent();
    // Without a window the key is left out altogether.
    return (await askPassword({ ...(window && { window }), page: buildDialogHtml(texts, locale()) })) ?? '';
  }

  /** Where the value goes, if the engine runs on another machine. */
  function destination({ machine, encrypted }: FarEngine): Pick<PasswordPageTexts, 'destination' | 'warning'> {
    return {
      destination: say('destination', { machine }),
      ...(!encrypted && { warning: say('notEncrypted', { machine }) }),
    };
  }

  return {
    setGatewayPromptParent(getter: typeof parent): void {
      parent = getter;
    },
    promptSudoPassword() {
      const far = farEngine();
      return ask({
        title: say('sudoTitle'),
        heading: far ? say('farSudoHeading', far) : say('sudoHeading'),
        text: far ? say('farSudoText', far) : say('sudoText'),
        ...(far && destination(far)),
      });
    },
    async promptSecretValue(variable = '', prompt = '') {
      const far = farEngine();
      const value = await ask({
        title: say('secretTitle'),
        heading: say(variable ? 'secretHeading' : 'unnamedSecretHeading', { name: variable }),
        field: say('secretField'),
        text: prompt.trim() || say(variable ? 'secretText' : 'unnamedSecretText', { name: variable }),
        ...(far && destination(far)),
      });
      // A key is often pasted with a blank; a password may begin or end with one.
      return /_(KEY|TOKEN)$/.test(variable) ? value.trim() : value;
    },
  };
}

/** Lets the page ask, over the main window. */
export function createPromptHandlers(
  askPassword: Dialogs['password'],
  locale: () => string,
  getMainWindow: () => AppWindow | undefined,
) {
  const prompts = createGatewayPrompts(askPassword, locale);
  prompts.setGatewayPromptParent(getMainWindow);
  return {
    'prompt-secret': ({ kind, variable, prompt }) =>
      kind === 'sudo' ? prompts.promptSudoPassword() : prompts.promptSecretValue(variable, prompt),
  } satisfies Pick<Handlers<typeof chatChannels>, 'prompt-secret'>;
}

type FarEngine = { machine: string; encrypted: boolean };

/**
 * Anchored at both ends, so that a longer name which merely begins with localhost doesn't match.
 * An IPv6 host keeps its brackets in a URL's hostname.
 */
const LOOPBACK = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/;

function farEngine(): FarEngine | undefined {
  const { mode, remoteUrl, ssh } = getConnectionConfig();
  if (mode === 'ssh') return { machine: ssh.host, encrypted: true };
  const address = mode === 'remote' ? normaliseRemoteUrl(remoteUrl) : undefined;
  // A local engine ends here too: the prompts then use their plain wording and name no
  // destination.
  if (!address) return undefined;
  const { protocol, hostname } = new URL(address);
  // Plain http to localhost counts as encrypted, since the value doesn't leave the machine; plain
  // http to any other host brings the warning.
  return { machine: hostname, encrypted: protocol === 'https:' || LOOPBACK.test(hostname) };
}
