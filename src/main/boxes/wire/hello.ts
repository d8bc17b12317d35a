import type { BoxModelState } from '../../../shared/boxes/discovered-box.ts';
import type { BoxNotice } from '../../../shared/boxes/snapshot.ts';
import { fieldsOf, ifText, isRecord } from '../../../shared/record.ts';
import { check, isCount, isFilled, isHttpUrl, isOneOf, isSafeKey } from './fields.ts';
import { type OddEntry, readEach } from './odd-entries.ts';
import { PRODUCT, PROTOCOL_VERSION } from './protocol.ts';

/** A hello as it came, with the services that `parseHello` leaves to `parseMcp`. */
export type RawHello = Record<string, unknown>;

export interface BoxModel {
  /** Null for the one model of an older box. */
  groupKey: string | null;
  modelKey?: string;
  displayName: string;
  modelName: string;
  baseUrl: string;
  kind: 'chat';
  state: BoxModelState;
  supportsImages: boolean;
  maxImages?: number;
}

export interface BoxHello {
  product: typeof PRODUCT;
  protocolVersion: typeof PROTOCOL_VERSION;
  serialNumber: string;
  consoleVersion: string;
  serverTime: string;
  site: { name: string | null; location: string | null };
  catalog: { source: 'models'; items: BoxModel[] } | { source: 'model'; state: BoxModelState; items: BoxModel[] };
  client: { latestVersion: string | null; downloadUrl: string | null };
  notices: BoxNotice[];
  /** The models and notices that can't be used. Models of another kind than chat aren't meant for this application. */
  odd: { models: OddEntry[]; notices: OddEntry[] };
  device?: { blocked: boolean; reportIntervalSec: number };
}

const INVALID = 'hello 格式错误';

/** One wrong field refuses the whole message, or the one entry of a list. */
export function parseHello(raw: unknown): BoxHello {
  const hello = object(raw);
  check(hello.product === PRODUCT && hello.protocolVersion === PROTOCOL_VERSION, INVALID);
  const [site, client] = [object(hello.site), object(hello.client)];
  const models = Object.hasOwn(hello, 'models') ? catalog(hello.models) : olderCatalog(hello.model);
  const notices = readEach(list(hello.notices), 'id', (entry) => notice(object(entry)));
  return {
    product: PRODUCT,
    protocolVersion: PROTOCOL_VERSION,
    serialNumber: text(hello.serialNumber),
    consoleVersion: text(hello.consoleVersion),
    serverTime: text(hello.serverTime),
    // An empty one says no more than none.
    site: { name: filledOrNull(site.name), location: filledOrNull(site.location) },
    catalog: models.catalog,
    client: {
      latestVersion: textOrNull(client.latestVersion),
      downloadUrl: client.downloadUrl === null ? null : url(client.downloadUrl),
    },
    notices: notices.usable,
    odd: { models: models.odd, notices: notices.odd },
    ...(hello.device !== undefined && { device: device(object(hello.device)) }),
  };
}

interface ReadCatalog {
  catalog: BoxHello['catalog'];
  odd: OddEntry[];
}

/** Such as an embedding model, which no chat can use. */
export const isOtherKind = (entry: unknown) => !['chat', undefined].includes(ifText(fieldsOf(entry).kind));

function catalog(models: unknown): ReadCatalog {
  const chats = list(models).filter((entry) => !isOtherKind(entry));
  const { usable, odd } = readEach(chats, 'groupKey', (entry) => {
    const item = object(entry);
    return model(item, state(item.state), safeKey(item.groupKey));
  });
  return { catalog: { source: 'models', items: usable }, odd };
}

function olderCatalog(raw: unknown): ReadCatalog {
  const block = object(raw);
  const blockState = state(block.state);
  check(block.current !== null || blockState !== 'ready', INVALID);
  const current = [block.current].filter((entry) => entry !== null && !isOtherKind(entry));
  const { usable, odd } = readEach(current, '', (entry) => model(object(entry), blockState, null));
  return {
    catalog: { source: 'model', state: blockState, items: usable },
    odd: odd.map((entry) => ({ ...entry, key: null })),
  };
}

function model(item: Record<string, unknown>, modelState: BoxModelState, groupKey: string | null): BoxModel {
  const { kind, supportsImages = false, maxImages } = item;
  check(kind === 'chat' && typeof supportsImages === 'boolean', INVALID);
  check(maxImages === undefined || isCount(maxImages), INVALID);
  return {
    groupKey,
    ...(groupKey !== null && { modelKey: text(item.modelKey) }),
    displayName: text(item.displayName),
    modelName: text(item.modelName),
    baseUrl: url(item.baseUrl),
    kind,
    state: modelState,
    supportsImages,
    ...(supportsImages && maxImages !== undefined && { maxImages }),
  };
}

function notice({ id, title, body, publishedAt }: Record<string, unknown>): BoxNotice {
  check(typeof body === 'string', INVALID);
  return { id: text(id), title: text(title), body, publishedAt: text(publishedAt) };
}

function device({ blocked, reportIntervalSec }: Record<string, unknown>): BoxHello['device'] {
  check(typeof blocked === 'boolean' && isCount(reportIntervalSec), INVALID);
  return { blocked, reportIntervalSec };
}

function accepting<T>(fits: (value: unknown) => value is T): (value: unknown) => T {
  return (value) => {
    check(fits(value), INVALID);
    return value;
  };
}

const object = accepting(isRecord);
const list = (value: unknown): unknown[] => accepting(Array.isArray)(value);
const text = accepting(isFilled);
const safeKey = accepting(isSafeKey);
const textOrNull = accepting((value) => value === null || typeof value === 'string');
const url = accepting(isHttpUrl);
const state = accepting((value): value is BoxModelState => isOneOf(['ready', 'switching', 'unavailable'], value));

function filledOrNull(value: unknown): string | null {
  const given = textOrNull(value);
  return isFilled(given) ? given : null;
}
