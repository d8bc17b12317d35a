import { DASHBOARD_ERROR, type PromptReceipt, type SessionInfo } from '../../../../shared/dashboard/protocol.ts';
import type { DashboardGatewayClient } from '../client.ts';
import { routeParams, type SelectedRoute } from '../route/selection.ts';
import { errorCode, isDashboardSessionNotFoundError } from '../session/errors.ts';
import { requestStoredSessionResume } from '../session/open.ts';

export interface PreparedPrompt {
  /** May be another session than before: the model's check can open a fresh one. */
  sessionId: string;
  text: string;
}

/** What the sender does around the prompt, in this order. Throwing keeps the prompt back. */
export interface PromptSteps {
  /** Readies the session and the final text. `recovered`: the session was lost and has just been resumed. */
  prepare(sessionId: string, recovered: boolean): Promise<PreparedPrompt>;
  /** Last look before the engine gets work. */
  beforeSubmit(): Promise<void>;
  /** A proof that the user of this application wrote the first prompt of a conversation. */
  proof(prompt: PreparedPrompt, recovered: boolean): Promise<string | null>;
  /** Just before the frame is written. */
  beforeDispatch(sessionId: string): void;
  /** The frame is on its way: from here on the prompt may have reached the engine. */
  dispatched(sessionId: string): void;
  /** The engine said that it hasn't taken the prompt, as it no longer knows the session. */
  rejected(sessionId: string): void;
  /** The engine's answer; null when it took no prompt, or none came. */
  receipt(receipt: PromptReceipt | null): void;
  /** The conversation goes on in this session. */
  recovered(sessionId: string, info: SessionInfo): void;
}

export interface PromptParams {
  sessionId: string;
  storedSessionId: string | null;
  profile?: string;
  /** The model to resume with; null leaves the conversation its own. */
  selected: SelectedRoute | null;
  steps: PromptSteps;
}

/**
 * Sends one prompt. When the engine has lost the runtime session, the conversation is resumed and the prompt goes
 * out there, once: an engine that loses it again has a fault that repetition won't mend.
 */
export async function submitDashboardPromptWithRecovery(
  client: DashboardGatewayClient,
  params: PromptParams,
): Promise<void> {
  const { storedSessionId, selected, steps, profile } = params;
  try {
    await submit(client, params, params.sessionId, false);
  } catch (error) {
    if (!storedSessionId || !isDashboardSessionNotFoundError(error)) throw error;
    const route = selected ? routeParams(selected) : {};
    const { session_id, info } = await requestStoredSessionResume(client, storedSessionId, profile, route);
    steps.recovered(session_id, info ?? {});
    await submit(client, params, session_id, true);
  }
}

async function submit(
  client: DashboardGatewayClient,
  { steps, profile }: PromptParams,
  given: string,
  recovered: boolean,
): Promise<void> {
  const prompt = await steps.prepare(given, recovered);
  await steps.beforeSubmit();
  const proof = await steps.proof(prompt, recovered);
  const { sessionId, text } = prompt;
  const boundary = {
    beforeSend: () => steps.beforeDispatch(sessionId),
    onSent: () => steps.dispatched(sessionId),
  };
  let receipt: PromptReceipt;
  try {
    receipt = await client.request(
      'prompt.submit',
      {
        session_id: sessionId,
        text,
        // A prompt never interrupts a running turn; steering has methods of its own.
        queued: true,
        ...(proof && { desktop_submit_proof: proof }),
        ...(profile && profile !== 'default' && { profile }),
      },
      { boundary },
    );
  } catch (error) {
    const lost = errorCode(error) === DASHBOARD_ERROR.sessionNotFound && isDashboardSessionNotFoundError(error);
    if (lost) steps.rejected(sessionId);
    steps.receipt(null);
    throw error;
  }
  steps.receipt(receipt);
}
