/** The way of the application's own requests to the network. */
import { setGlobalProxyFromEnv } from 'node:http';
import { addProxyVariables, loadSystemProxy, resolveGatewayProfile } from '../engine-files/index.ts';

let inForce: { variables: string; undo(): void } | undefined;

/** Makes `fetch` and the global agents go the way of the active profile's engine. Never rejects. */
export async function followProxy(): Promise<void> {
  try {
    apply(); // the profile's own proxy counts at once, before the desktop has answered
    await loadSystemProxy(resolveGatewayProfile());
    apply();
  } catch (error) {
    // Its message would quote the address, and a password with it.
    console.warn('[network] the proxy is not used:', (error as NodeJS.ErrnoException).code ?? 'unknown');
  }
}

function apply(): void {
  const env = addProxyVariables({ ...process.env }, resolveGatewayProfile());
  // Node knows one kind of SOCKS, and leaves the names to the proxy anyway.
  const [http_proxy, https_proxy] = [env.http_proxy, env.https_proxy].map((it) => it?.replace(/^socks5h:/, 'socks5:'));
  const wanted = { http_proxy, https_proxy, no_proxy: env.no_proxy };
  const variables = JSON.stringify(wanted);
  if (inForce?.variables === variables) return;
  inForce?.undo();
  inForce = undefined;
  if (http_proxy || https_proxy) inForce = { variables, undo: setGlobalProxyFromEnv(wanted) };
}
