import type { installChannels } from '../../bridge/channels/install.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { Caller, System } from '../../platform/types.ts';
import { type createProviderSignIn, detectDeviceCode } from './provider-sign-in.ts';

interface ProviderSignInDeps {
  runOstrelAuthLogin: ReturnType<typeof createProviderSignIn>['runOstrelAuthLogin'];
  /** Holds while the data root stays as it is now. */
  captureLease(): () => boolean;
  openExternalUrl(address: string): void;
  copy: System['copy'];
}

/** Shows the page what a sign-in prints. For the first device code in it, the browser opens and the code is copied. */
export function createProviderSignInHandlers({
  runOstrelAuthLogin,
  captureLease,
  openExternalUrl,
  copy,
}: ProviderSignInDeps) {
  function signIn(caller: Caller, provider: string, profile?: string) {
    const lease = captureLease();
    const tell = (text: string) => lease() && caller.send('oauth-login-progress', text);
    let output = '';
    let hasHelped = false;

    function onOutput(chunk: string): void {
      if (!tell(chunk) || hasHelped) return;
      output += chunk; // The code may come in pieces.
      const { url, code } = detectDeviceCode(output) ?? {};
      if (!url || !code) return;
      hasHelped = true;
      openExternalUrl(url);
      copy(caller.window, code).then(
        () => tell(`\n→ Code ${code} copied to clipboard — opening browser...\n`),
        () => tell(`\n→ Clipboard unavailable — enter code ${code} manually.\n`),
      );
    }
    return runOstrelAuthLogin(provider, onOutput, profile);
  }
  return { 'oauth-login': { fromPage: signIn } } satisfies Handlers<typeof installChannels>;
}
