import { refusalOf } from '../../refusal.ts';
import { createStore } from '../../store.ts';

interface ProviderSignInState {
  status: 'running' | 'success' | 'error';
  /** All that the engine has printed. */
  log: string;
  /** Empty when no reason is known. */
  error: string;
}

export type ProviderSignIn = ReturnType<typeof startProviderSignIn>;

/** One sign-in to a provider, begun at once. Whoever starts it calls `end`, which cancels it if it still runs. */
export function startProviderSignIn(provider: string, profile: string) {
  const api = window.ostrelAPI;
  const state = createStore<ProviderSignInState>({ status: 'running', log: '', error: '' });
  const stopListening = api.onOAuthLoginProgress((chunk) => state.update((old) => ({ ...old, log: old.log + chunk })));
  const fail = (error: string) => state.update((old) => ({ ...old, status: 'error', error }));
  api.oauthLogin(provider, profile).then(
    (result) => (result.success ? state.update((old) => ({ ...old, status: 'success' })) : fail(result.error)),
    (failure) => fail(refusalOf(failure)),
  );

  let ended = false;
  function end(): void {
    if (ended) return;
    ended = true;
    stopListening();
    if (state.get().status === 'running') api.cancelOAuthLogin().catch(() => {}); // Nobody is left to tell.
  }
  return { state, end };
}
