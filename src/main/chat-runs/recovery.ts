import { recordedGatewayPid, setApiCacheFor, startGatewayWithRecovery } from '../gateway/index.ts';
import { sendMessageViaCli } from './transports/command-line.ts';
import { type ChatStreamCallbacks, type Transport, type Turn, TurnFailure } from './turn.ts';

const isLocalApiTransportError = (text: string) =>
  /^API request failed:.*(\b(ECONNREFUSED|ECONNRESET|ETIMEDOUT|EPIPE)\b|socket hang up)/is.test(text);

/** After a failure the gateway is brought back. The turn is sent once more only where it can't have run the first time. */
export async function sendWithLocalRecovery(send: Transport, turn: Turn, callbacks: ChatStreamCallbacks) {
  const { profile, signal } = turn;
  const gatewayBefore = recordedGatewayPid(profile);
  try {
    await send(turn, callbacks);
  } catch (failure) {
    if (!(failure instanceof TurnFailure) || signal.aborted) throw failure;
    setApiCacheFor(profile, false);
    // A gateway that only dropped the connection may be working on the turn.
    const neverArrived = !failure.accepted && /\bECONNREFUSED\b/.test(failure.message);
    callbacks.onHandle(neverArrived ? undefined : { stopForClose: async () => false });
    const recovering = startGatewayWithRecovery(profile).catch((error) => {
      console.warn('[chat] the gateway was not brought back:', error);
      return false;
    });
    if (failure.accepted || !isLocalApiTransportError(failure.message)) throw failure;

    const recovered = await recovering;
    if (signal.aborted) return;
    const replaced = recovered && recordedGatewayPid(profile) !== gatewayBefore;
    if (!neverArrived && !replaced) throw failure;
    await (recovered ? send : sendMessageViaCli)(turn, callbacks);
  }
}
