import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { COUNTING_COLUMNS, NAMING_COLUMNS, type UsageRow } from './accumulate.ts';
import { isCount } from './document.ts';

const QUERY = `SELECT ${[...NAMING_COLUMNS, ...COUNTING_COLUMNS].join(', ')} FROM session_model_usage`;

/** As text, so that it runs alike from the bundle and from the sources. */
const READER = `
const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads');
const { DatabaseSync } = process.getBuiltinModule('node:sqlite');
const store = new DatabaseSync(workerData.file, { readOnly: true, timeout: 1000 });
let rows;
try {
  rows = store.prepare(workerData.query).all();
} finally {
  store.close();
}
parentPort.postMessage(rows);`;

const isRow = (row: Record<string, unknown>) =>
  NAMING_COLUMNS.every((column) => typeof row[column] === 'string') &&
  COUNTING_COLUMNS.every((column) => isCount(row[column]));

/** Read on a thread of its own: the table is long, and may be locked. One bad row gives nothing. */
export async function usageRows(file: string): Promise<UsageRow[] | undefined> {
  const [rows] = await once(
    new Worker(READER, { eval: true, execArgv: [], workerData: { file, query: QUERY } }),
    'message',
  );
  return rows.every(isRow) ? rows : undefined;
}
