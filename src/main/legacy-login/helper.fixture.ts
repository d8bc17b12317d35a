/** Run as a program: the real helper on its real pipes, as on a Mac whose fresh storage holds the key of zeros. */
import { createSecrets } from '../../platform/secrets/index.ts';
import { runLegacySessionHelper } from './helper.ts';
import { nativeHost } from './helper-host.ts';

const secrets = createSecrets(async () => new Uint8Array(32));
await runLegacySessionHelper({
  ...nativeHost(),
  platform: 'darwin',
  isReady: secrets.available,
  whenReady: secrets.open,
  storage: () => secrets,
});
