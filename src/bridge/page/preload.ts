import { connectPage } from '../../platform/page/index.ts';
import { exposeBridge } from './expose.ts';

exposeBridge(connectPage(), globalThis);
