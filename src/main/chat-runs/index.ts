/**
 * The legacy road: turns that the main process carries to the engine, where the page can't speak with it directly.
 *
 * - A prompt that may have run is never sent again.
 * - A conversation that begins here is given the source "desktop" in the store, so that the sidebar lists it.
 */
import type { AppWindow, System } from '../../platform/types.ts';
import { type CaptureModelRequest, tellingTheBox } from './box-request.ts';
import { createApiCapabilities } from './capabilities.ts';
import { type ChatRunsParts, createChatRuns as createRuns } from './chat-runs.ts';
import { createNotices } from './notice.ts';
import { createSendMessage } from './send.ts';
import type { PrivateClients } from './transports/terminal-stream.ts';

interface ChatRunsDeps extends Pick<ChatRunsParts, 'captureContext'> {
  getPrivateServerClient: PrivateClients;
  captureModelRequest: CaptureModelRequest;
  notify: System['notify'];
  getMainWindow(): AppWindow | null | undefined;
}

const getApiCapabilities = createApiCapabilities();

export const createChatRuns = ({
  captureContext,
  getPrivateServerClient,
  captureModelRequest,
  notify,
  getMainWindow,
}: ChatRunsDeps) =>
  createRuns({
    captureContext,
    sendMessage: tellingTheBox(captureModelRequest, createSendMessage(getApiCapabilities, getPrivateServerClient)),
    notices: createNotices(notify, getMainWindow),
  });
