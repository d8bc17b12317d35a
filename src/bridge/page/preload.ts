import { connectPage } from '../../platform/page/index.ts';
import { exposeBridge } from './expose.ts';

// Runs in every document before its own scripts; only our own page gets a connection.
const page = connectPage();
if (page) exposeBridge(page, globalThis);
