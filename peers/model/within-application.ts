/**
 * Read by the application's own process before its first module: so a checkout's practice model is there exactly as long
 * as the application is, also after a relaunch that `npm start` knows nothing of.
 */
import { PORT } from './checkout.ts';
import { practiceModel } from './server.ts';

const listen = () => practiceModel.listen(PORT, '127.0.0.1').unref();

// Another checkout's model may serve both. This one takes over when that one ends.
practiceModel.on('error', () => setTimeout(listen, 1000).unref());
listen();
