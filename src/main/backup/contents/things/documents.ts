import { isUtf8 } from 'node:buffer';
import { hash } from 'node:crypto';
import { isMapping, parseYaml } from '../../../shared-files/index.ts';
import { BOX_RECORD, type DocumentName } from '../names.ts';
import { thingsInConfig } from './config.ts';
import { type Fields, others, unreadable } from './described.ts';
import { boards, box, contacts, jobs, logins, ROWS, savedModels } from './records.ts';
import type { Thing } from './thing.ts';
import { thingsInEnv } from './variables.ts';

const READERS: Record<Exclude<DocumentName, '.env'>, (fields: Fields) => Generator<Thing>> = {
  'config.yaml': thingsInConfig,
  'models.json': savedModels,
  'auth.json': logins,
  'kanban.json': boards,
  'pairing.json': contacts,
  'cron/jobs.json': jobs,
  [BOX_RECORD]: box,
};

/** Each setting, server, job or contact of the file on its own. A file that can't be read is one thing. */
export function thingsInDocument(name: DocumentName, bytes: Buffer): Thing[] {
  try {
    const text = bytes.toString('utf8').replace(/^\uFEFF/, '');
    if (name === '.env') return [...thingsInEnv(text)];
    if (!isUtf8(bytes)) throw new TypeError(name);
    const value = name.endsWith('.yaml') ? parseYaml(text, { repeatedKeys: true }).value : JSON.parse(text);
    const document = Array.isArray(value) ? { [ROWS]: value } : value;
    return [...(isMapping(document) ? READERS[name](document) : others(name, document))];
  } catch {
    return [unreadable(name, hash('sha256', bytes))];
  }
}
