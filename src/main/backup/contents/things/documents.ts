/*
 * Turns the bytes of one known document into things to show and compare, and those of the two that
 * name models also into servers. `valueIn` decodes and parses; the parsed mapping goes to the
 * reader of its name, anything else to `others`. Neither entry point throws on unreadable bytes:
 * one answers with a single thing, the other with an empty list.
 */
import { isUtf8 } from 'node:buffer';
import { hash } from 'node:crypto';
import { fieldsOf, listOf, textOf } from '../../../../shared/record.ts';
import { isMapping, parseYaml } from '../../../shared-files/index.ts';
import { BOX_RECORD, type DocumentName } from '../names.ts';
import { type Server, serversOf } from '../servers.ts';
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
  // Readers are generators and run only when spread, so the spreading has to happen inside this
  // `try`; a returned generator would throw at the caller.
  try {
    if (name === '.env') return [...thingsInEnv(textIn(bytes))];
    const value = valueIn(name, bytes);
    // A bare list `[a]` becomes `{ '': [a] }`, so that readers get a mapping in either case.
    const document = Array.isArray(value) ? { [ROWS]: value } : value;
    return [...(isMapping(document) ? READERS[name](document) : others(name, document))];
  } catch {
    // The hash stands for the content: two unreadable copies are equal only if their bytes are.
    return [unreadable(name, hash('sha256', bytes))];
  }
}

/** Where the models and providers of the file stand. */
export function serversInDocument(name: DocumentName, bytes: Buffer): Server[] {
  if (name !== 'config.yaml' && name !== 'models.json') return [];
  try {
    const value = valueIn(name, bytes);
    return name === 'config.yaml'
      ? serversOf(fieldsOf(value))
      : listOf(value).map((row) => ({ baseUrl: textOf(fieldsOf(row).baseUrl) }));
  } catch {
    return []; // It is told as one that can't be read.
  }
}

/**
 * `JSON.parse` rejects a leading byte order mark, which `toString` keeps.
 */
const textIn = (bytes: Buffer) => bytes.toString('utf8').replace(/^\uFEFF/, '');

function valueIn(name: DocumentName, bytes: Buffer): unknown {
  // Decoding would quietly put replacement characters for bad bytes.
  if (!isUtf8(bytes)) throw new TypeError(name);
  return name.endsWith('.yaml') ? parseYaml(textIn(bytes), { repeatedKeys: true }).value : JSON.parse(textIn(bytes));
}
