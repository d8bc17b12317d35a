/*
 * Reads a session's stored messages and makes either history items or one page of a long tool
 * result. Both ways start at `readMessageRows`, which fetches the whole conversation, so every
 * further page costs a full read.
 */
import type { HistoryContentSource, HistoryItem } from '../../../../shared/history/items.ts';
import { type HistoryContentPage, takeHistoryContentPage } from '../../../../shared/history/pages.ts';
import { decodeContent, expandRowsToHistory, type StoredMessageRow } from '../../../history/index.ts';
import { createPictureKeeper, hydrateRemotePromptImageAttachments } from '../../prompt-images.ts';
import { type RemoteRequestConfig, sessionPath } from '../address.ts';
import { remoteReadMediaAsDataUrl } from '../media.ts';
import { remoteRequestJson } from '../request.ts';
import { rowsOf } from './list.ts';
import { normalizeMessageRow } from './rows.ts';

export async function readMessageRows(
  config: RemoteRequestConfig,
  sessionId: string,
  signal?: AbortSignal,
): Promise<StoredMessageRow[]> {
  // Without a signal, as in both calls below, only the default timeout of the request ends a slow
  // read.
  const reply = await remoteRequestJson(config, sessionPath(sessionId, '/messages'), { signal });
  return rowsOf(reply, 'messages', config).map(normalizeMessageRow);
}

/** Long tool results are cut, and name `source` for their further pages. */
export async function remoteGetSessionMessages(
  config: RemoteRequestConfig,
  sessionId: string,
  source: HistoryContentSource,
  keepPictures = createPictureKeeper(),
): Promise<HistoryItem[]> {
  const items = expandRowsToHistory(await readMessageRows(config, sessionId), sessionId, source);
  const readImage = (path: string) => remoteReadMediaAsDataUrl(config, path);
  // Pictures are filled in after the rows are expanded, with a keeper bound to this source and
  // session.
  return hydrateRemotePromptImageAttachments(items, keepPictures([source, sessionId], readImage));
}

/** The engine gives messages only whole, so the page is cut here. */
export async function remoteGetSessionMessageContentPage(
  config: RemoteRequestConfig,
  sessionId: string,
  messageId: number,
  offset: number,
): Promise<HistoryContentPage> {
  // Only tool rows match. If the message is gone, an empty string is decoded instead of an error
  // being raised here.
  const row = (await readMessageRows(config, sessionId)).find(({ id, role }) => role === 'tool' && id === messageId);
  return takeHistoryContentPage(decodeContent(row?.content ?? '', messageId).text, offset);
}
