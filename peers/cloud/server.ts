/**
 * The maker's whole host, under its real address: a proxy that answers for that host itself and passes others on.
 *
 *     node peers/cloud/server.ts FOLDER [--port 24098]      prints the environment that leads to it
 *
 * Any number signs in with the code 123456, and 13900000000 is invited to an organisation. `POST /trial` on the proxy's
 * own port sets what a request answers next (see trials.ts), and `DELETE /trial` ends all that.
 * New routes are files in `routes/`.
 */
import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { connect } from 'node:net';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { certificateIn, HOST } from './certificate.ts';
import { createService } from './service.ts';

export const PORT = 24098;

const ESTABLISHED = 'HTTP/1.1 200 Connection Established\r\n\r\n';

/** Keeps certificate and accounts in `folder`. The caller makes `proxy` listen, on loopback. */
export function createCloud(folder: string) {
  const { key, cert } = certificateIn(folder);
  const { serve, ...service } = createService(join(folder, 'records.json'));
  const host = createSecureServer({ key, cert }, serve);
  const proxy = createServer(serve).on('connect', ({ url }, client, head) => {
    client.on('error', () => client.destroy());
    if (head.length > 0) client.unshift(head);
    if (url === `${HOST}:443`) {
      client.write(ESTABLISHED);
      host.emit('connection', client);
      return;
    }
    const wanted = URL.parse(`http://${url}`);
    if (!wanted) return void client.destroy();
    const onward = connect(Number(wanted.port || 80), wanted.hostname.replace(/^\[|\]$/g, ''), () => {
      client.write(ESTABLISHED);
      client.pipe(onward).pipe(client);
    });
    onward.on('error', () => client.destroy());
    client.on('close', () => onward.destroy());
  });
  return { ...service, proxy };
}

/** Leads the application and the engine to the proxy on `port`, and makes them trust it. */
export function cloudEnvironment(folder: string, port = PORT): NodeJS.ProcessEnv {
  const { trusted } = certificateIn(folder);
  const proxy = `http://127.0.0.1:${port}`;
  return {
    HTTPS_PROXY: proxy,
    https_proxy: proxy,
    NODE_USE_ENV_PROXY: '1',
    NODE_EXTRA_CA_CERTS: trusted,
    SSL_CERT_FILE: trusted,
  };
}

if (import.meta.main) {
  const { values, positionals } = parseArgs({ allowPositionals: true, options: { port: { type: 'string' } } });
  const [folder = '.data/cloud'] = positionals;
  const port = Number(values.port ?? PORT);
  createCloud(folder).proxy.listen(port, '127.0.0.1');
  for (const [name, value] of Object.entries(cloudEnvironment(folder, port))) console.log(`export ${name}=${value}`);
}
