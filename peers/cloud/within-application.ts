/** Read by the application's own process before its first module, so that the service is there after a relaunch too. */
import { createCloud, PORT } from './server.ts';

function listen(folder: string): void {
  // Made anew for each try: the process before this one may still have been writing the records.
  const { proxy } = createCloud(folder);
  proxy.on('error', () => setTimeout(listen, 50, folder).unref());
  proxy.listen(PORT, '127.0.0.1').unref();
}

if (process.env.QUORVEL_CLOUD_FOLDER) listen(process.env.QUORVEL_CLOUD_FOLDER);
