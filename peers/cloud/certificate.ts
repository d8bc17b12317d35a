import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { rootCertificates } from 'node:tls';
import { QUORVEL_IDENTITY_URL_DEFAULT } from '../../src/shared/cloud-service.ts';

export const HOST = new URL(QUORVEL_IDENTITY_URL_DEFAULT).hostname;

/** The certificate of the maker's host, made once in `folder`. `trusted` names a file with it and the usual roots. */
export function certificateIn(folder: string): { key: Buffer; cert: Buffer; trusted: string } {
  const [key, cert, trusted] = [join(folder, 'key.pem'), join(folder, 'cert.pem'), join(folder, 'trusted.pem')];
  if (!existsSync(trusted)) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const words = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 3650'.split(' ');
    const names = ['-subj', `/CN=${HOST}`, '-addext', `subjectAltName=DNS:${HOST}`];
    execFileSync('openssl', [...words, ...names, '-keyout', key, '-out', cert], { stdio: 'pipe' });
    // Python takes the file instead of the system's roots, not beside them.
    writeFileSync(trusted, [readFileSync(cert, 'utf8'), ...rootCertificates, ''].join('\n'));
  }
  return { key: readFileSync(key), cert: readFileSync(cert), trusted };
}
