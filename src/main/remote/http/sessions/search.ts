/*
 * Finds the conversations of a remote engine that match a query. A dashboard is asked for its own
 * hits first, which are completed from session summaries and merged where they lead to the same
 * conversation. If these don't reach the limit, the session list is paged through, and the title
 * and then the messages of each session not yet known are matched here. The abort signal goes
 * along with the requests, as a scan may take very many of them.
 */
import type { HistoryItem } from '../../../../shared/history/items.ts';
import {
  matchesSessionListScope,
  SESSION_CHANNEL_SOURCES,
  SESSION_TERMINAL_SOURCES,
  type SessionSearchResult,
  type SessionSearchScope,
  type SessionSummary,
} from '../../../../shared/history/sessions.ts';
import { fieldsOf, textOf } from '../../../../shared/record.ts';
import {
  excerpt,
  expandRowsToHistory,
  generateTitle,
  highlightSessionMatch,
  shownText,
} from '../../../history/index.ts';
import { RemoteError } from '../../failure.ts';
import { type RemoteRequestConfig, remoteRestService, sessionPath } from '../address.ts';
import { remoteRequestJson } from '../request.ts';
import { remoteEarlierSessions } from './lineage.ts';
import { readSessionPage, remoteGetSessionSummary, rowsOf, summariesOf } from './list.ts';
import { readMessageRows } from './messages.ts';
import { isListableSessionRecord, normalizeSearchHit, sessionIdOf } from './rows.ts';

/**
 * Also the sign of the end: a page with fewer rows than this is the last.
 */
const SCAN_PAGE = 75;
/**
 * The limit is checked between groups, so a larger group means more histories read in vain once
 * enough is found.
 */
const HISTORIES_AT_ONCE = 4;
const SUMMARIES_AT_ONCE = 5;
const SNIPPET_CHARS = 500;
const SOURCES = { channels: SESSION_CHANNEL_SOURCES, other: SESSION_TERMINAL_SOURCES };

interface RemoteSearch {
  query: string;
  limit: number;
  scope?: SessionSearchScope;
  /** Ends the search, which may else read every conversation of the engine. */
  signal?: AbortSignal;
}

/** The engine's own search where it has one, filled up by reading its conversations, the latest first. */
export async function remoteSearchSessions(
  config: RemoteRequestConfig,
  asked: RemoteSearch,
): Promise<SessionSearchResult[]> {
  const search = { ...asked, query: asked.query.trim() };
  if (!search.query) return [];
  // `SOURCES` has no list for 'scheduled', so that scope, like an engine without a dashboard,
  // starts with no hits and is served by scanning alone.
  const engineSearches = remoteRestService(config) === 'dashboard' && search.scope !== 'scheduled';
  const found = engineSearches ? await askEngine(config, search) : [];
  return fillByScanning(config, search, found);
}

/**
 * Seven items in groups of four give two groups, of four and three; no items give no group.
 */
const inGroups = <Item>(items: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, at) => items.slice(at * size, (at + 1) * size));

async function askEngine(config: RemoteRequestConfig, { query, limit, scope, signal }: RemoteSearch) {
  const parameters = new URLSearchParams({ q: query, limit: String(Math.max(1, Math.trunc(limit))) });
  if (scope === 'channels' || scope === 'other') parameters.set('sources', SOURCES[scope].join(','));
  const reply = await remoteRequestJson(config, `/api/sessions/search?${parameters}`, { signal });
  // A hit leaves out an unknown initiator, while the scope check wants null for it.
  const inScope = ({ source, initiatorKind }: SessionSearchResult) =>
    matchesSessionListScope({ source, initiatorKind: initiatorKind ?? null }, scope);
  const rows = rowsOf(reply, 'results', config).map(fieldsOf).filter(isListableSessionRecord);
  const hits = rows.map(normalizeSearchHit).filter(inScope).slice(0, limit);

  const summaries = new Map<string, SessionSummary | null>();
  // Several hits may name one session, whose summary is asked for once; hits without an id are
  // left as they came.
  for (const ids of inGroups([...new Set(hits.map((hit) => hit.sessionId))].filter(Boolean), SUMMARIES_AT_ONCE)) {
    await Promise.all(ids.map(async (id) => summaries.set(id, await summaryOfConversation(config, id, signal))));
    // Needed because `summaryOfConversation` turns a failed descendant request into null, an
    // aborted one too; the next group must not start after that.
    signal?.throwIfAborted();
  }
  // Hits in an ended session and in its successor both get the successor's id here, and the first
  // in the engine's order wins. The scope is checked again, as the summary may have supplied a
  // source or initiator that the hit lacked.
  const found = new Map<string, SessionSearchResult>();
  for (const hit of hits) {
    const shown = enriched(hit, summaries.get(hit.sessionId));
    if (inScope(shown) && !found.has(shown.sessionId)) found.set(shown.sessionId, shown);
  }
  return [...found.values()];
}

/** What was said before a compression may be found in the session that ended with it. */
async function summaryOfConversation(config: RemoteRequestConfig, id: string, signal?: AbortSignal) {
  const summary = await remoteGetSessionSummary(config, id, signal);
  // Only an ended session can have gone on elsewhere; an open or unknown one costs no further
  // request.
  if (!summary?.endedAt) return summary;
  const options = { timeoutMs: 8000, signal };
  const reply = remoteRequestJson(config, sessionPath(id, '/latest-descendant'), options).catch(() => null);
  const latest = textOf(fieldsOf(await reply).session_id);
  // The session's own summary stands when no descendant is named, when it is the session itself,
  // or when its summary can't be had.
  return (latest && latest !== id && (await remoteGetSessionSummary(config, latest, signal))) || summary;
}

function enriched(hit: SessionSearchResult, summary?: SessionSummary | null): SessionSearchResult {
  if (!summary) return hit;
  if (summary.id !== hit.sessionId) {
    // Title, start and model belong to the earlier session and are emptied, so that the second
    // pass fills them from the summary. The ids are equal by then, so it goes no deeper.
    return enriched({ ...hit, sessionId: summary.id, title: null, startedAt: 0, model: '' }, summary);
  }
  const initiatorKind = hit.initiatorKind ?? summary.initiatorKind;
  // What the hit says goes before the summary, except for the message count, where the summary's
  // goes first.
  return {
    ...hit,
    title: hit.title ?? shownTitle(summary),
    startedAt: hit.startedAt || summary.startedAt,
    source: hit.source || summary.source,
    ...(initiatorKind && { initiatorKind }),
    messageCount: summary.messageCount || hit.messageCount,
    model: hit.model || summary.model,
  };
}

/** As the lists call it. */
const shownTitle = ({ title, preview }: SessionSummary): string | null => title || generateTitle(preview, '') || null;

async function fillByScanning(config: RemoteRequestConfig, search: RemoteSearch, found: SessionSearchResult[]) {
  const { limit, scope, signal } = search;
  const hits = [...found];
  // Grows with each session that is read: if activity moves a row on to a later page meanwhile, it
  // isn't read or shown twice.
  const known = new Set(found.map((hit) => hit.sessionId));
  // Ids of the raw rows, listable or not, to tell whether a page brought anything new.
  const paged = new Set<string>();
  try {
    for (let offset = 0, more = true; more && hits.length < limit; offset += SCAN_PAGE) {
      const { rows } = await readSessionPage(config, { limit: SCAN_PAGE, offset, order: 'recent' }, { signal });
      const before = paged.size;
      for (const row of rows) paged.add(sessionIdOf(row));
      // Raw rows are counted, so a full page of 75 with five hidden ones doesn't end the scan. A
      // full page without a new id does, or an engine that ignores the offset would be read
      // forever.
      more = rows.length >= SCAN_PAGE && paged.size > before;

      const sessions = summariesOf(rows).filter(
        (it) => it.id && !known.has(it.id) && matchesSessionListScope(it, scope),
      );
      for (const group of inGroups(sessions, HISTORIES_AT_ONCE)) {
        for (const { id } of group) known.add(id);
        const read = await Promise.all(group.map((session) => hitIn(config, session, search)));
        hits.push(...read.filter((hit) => hit !== undefined));
        // Leaves the groups only; the condition of the outer loop then ends the paging.
        if (hits.length >= limit) break;
      }
    }
  } catch (error) {
    // What was found is worth showing; "nothing found" would be a lie.
    if (hits.length === 0 || signal?.aborted) throw error;
  }
  // A group may overshoot: four hits and a group with four more make eight, cut to a limit of
  // five.
  return hits.slice(0, limit);
}

async function hitIn(config: RemoteRequestConfig, session: SessionSummary, search: RemoteSearch) {
  const { id, title, startedAt, source, initiatorKind, messageCount, model } = session;
  // The messages are fetched only if title and id don't match, which saves a request for each
  // session found by name.
  const snippet = highlightSessionMatch(title, id, search.query) || (await snippetOfHistory(config, id, search));
  if (!snippet) return undefined;
  return {
    sessionId: id,
    title: shownTitle(session),
    startedAt,
    source,
    ...(initiatorKind && { initiatorKind }),
    messageCount,
    model,
    snippet: snippet.slice(0, SNIPPET_CHARS),
  } satisfies SessionSearchResult;
}

async function snippetOfHistory(config: RemoteRequestConfig, id: string, search: RemoteSearch) {
  const { snippet, isSummedUp } = await searchSession(config, id, search);
  // Earlier sessions are looked up only if this one opens with a summary of them and has no match
  // itself. The hit still carries the id of the later session.
  if (snippet || !isSummedUp) return snippet;
  for (const earlier of await remoteEarlierSessions(config, id, search.signal)) {
    const found = await searchSession(config, earlier, search);
    if (found.snippet) return found.snippet;
  }
  return undefined;
}

async function searchSession(config: RemoteRequestConfig, id: string, { query, signal }: RemoteSearch) {
  const rows = await readMessageRows(config, id, signal).catch((error) => {
    // One conversation that can't be read gives no hit; a lost line ends the search.
    if (error instanceof RemoteError && error.code !== 'unreachable' && error.code !== 'timeout') return [];
    throw error;
  });
  const items = expandRowsToHistory(rows, '');
  // The iterator is lazy: no item behind the first match is searched.
  const snippet = items
    .values()
    .map((item) => excerpt(historyItemSearchText(item), query))
    .find(Boolean);
  return { snippet, isSummedUp: items[0]?.kind === 'context_compaction' };
}

function historyItemSearchText(item: HistoryItem): string {
  if (item.kind === 'reasoning') return item.text;
  // Joined without empty parts, so a call lacking a name or arguments doesn't put "undefined" into
  // the text.
  if (item.kind === 'tool_call') return [item.name, item.args].filter(Boolean).join(' ');
  return shownText(item.kind, item.kind === 'tool_result' && item.name, item.content);
}
