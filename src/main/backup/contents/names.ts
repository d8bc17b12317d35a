/** What the names in an agent's folder stand for. */

export const STORE = 'state.db';
/** Quorvel's own, with the answers to side questions. */
const OVERLAYS = 'desktop-session-overlays.db';
export type StoreName = typeof STORE | typeof OVERLAYS;
export const BOX_RECORD = 'desktop/backup-box-record.json';
/** The same once an import has put it into the agent's folder, so that nobody takes it for that of a killed backup. */
export const BROUGHT_BOX_RECORD = 'desktop/brought-box-record.json';
/** The ids of the schedules that an import brings paused, beside their store: so both arrive together. */
export const BROUGHT_JOBS = 'cron/brought-jobs.json';

/** The files of which each setting, job or contact is told on its own. */
const DOCUMENTS = [
  'config.yaml',
  '.env',
  'models.json',
  'auth.json',
  'kanban.json',
  'pairing.json',
  'cron/jobs.json',
  BOX_RECORD,
] as const;
export type DocumentName = (typeof DOCUMENTS)[number];

const FOLDERS = ['memories', 'skills', 'skill-bundles', 'plugins', '.quorvel-bundles', 'cron'];
/** The conversations and their files, the agent’s colour and picture, and the engine’s mark of an archive. */
const UNTOLD = [
  STORE,
  OVERLAYS,
  'images',
  'attachments',
  'desktop',
  'desktop-staging',
  'desktop-profile.json',
  'ostrel-backup-1',
];

/** What belongs to Quorvel, to the program, to the computer or to other agents, and comes with no backup. */
const FOREIGN = new RegExp(
  `^(?:${[
    'profiles|active_profile|backups|state-emergency|logs',
    'ostrel-agent.*|office-tools|node|bin|lsp|git|models|models_dev_cache\\.json|\\.voice-components|\\.update-state\\.json',
    'desktop[-.].*|\\.?quorvel.*|\\.?intranet-.*|managed-(?:skills|mcp)|\\.(?:paused|stopped|outdated)-gateways\\.json',
    'login-(?:policy|gate-seen)\\.json|relay-(?:flag|moved-.*)\\.json|model-catalog\\.json|catalog-default-state\\.json',
    'kavrin-.*', // the office's address gets the engine's key
    'gateway(?:_state\\.json|\\.desktop.*|\\.pid.*)|.*\\.(?:lock|pid|log)',
    'state\\.db-.*', // to SQLite part of the store that it lies beside
    '.*~\\d.*', // on Windows another name of one of these
  ].join('|')})$`,
);

/** In these folders lie some of the files above, and Windows knows each of them by a short name too. */
const WITH_PROTECTED = ['desktop', 'cron'];
const SHORT_NAME = /~\d/;

/** Python makes these anew, and would run one that doesn't belong to its source. */
const BYTECODE = '__pycache__';

/** Some disks take names for the same that differ in case, in invisible signs or in how a letter is written. */
const folded = (name: string) =>
  name
    .normalize('NFKC')
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
    .toUpperCase()
    .toLowerCase();

const KNOWN = new Map([...DOCUMENTS, ...FOLDERS, ...UNTOLD, 'SOUL.md'].map((name) => [folded(name), name]));

/** The path under the names that the engine knows, however an archive writes them; nothing for what isn't taken over. */
export function takenPath(path: readonly string[]): string[] | undefined {
  const [top = '', ...below] = path;
  const whole = KNOWN.get(folded(path.join('/')));
  if (whole) return whole.split('/');
  const known = KNOWN.get(folded(top));
  if (WITH_PROTECTED.includes(known ?? '') && SHORT_NAME.test(folded(below[0] ?? ''))) return undefined;
  if ([BROUGHT_BOX_RECORD, BROUGHT_JOBS].includes(path.slice(0, 2).map(folded).join('/'))) return undefined;
  if (path.some((name) => folded(name) === BYTECODE) || (!known && FOREIGN.test(folded(top)))) return undefined;
  return [known ?? top, ...below];
}

export const storeNamed = (name: string): StoreName | undefined =>
  ([STORE, OVERLAYS] as const).find((it) => it === name);

export const documentNamed = (name: string): DocumentName | undefined => DOCUMENTS.find((it) => it === name);

/** Locks and results of jobs are taken over without a word, like the files of conversations. */
export function isUntold([top = '', ...below]: readonly string[]): boolean {
  return (
    UNTOLD.includes(top) ||
    (top === 'cron' && (/^outputs?$/.test(below[0] ?? '') || /\.lock$/.test(below.at(-1) ?? '')))
  );
}
