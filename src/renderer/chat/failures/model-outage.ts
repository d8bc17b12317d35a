import type { ModelRoute } from '../../../shared/models/model-route.ts';
import type { ChatAttachment } from '../rows/index.ts';

/** Answer of a send that an outage of its model stopped before anything left. */
export interface ModelOutageNotSubmitted {
  readonly kind: 'not-submitted';
  readonly reason: 'MODEL_OUTAGE';
  /** What to send later in place of the typed text. */
  readonly preparedPrompt?: { text: string; attachments: readonly ChatAttachment[] };
}

export const MODEL_OUTAGE_NOT_SUBMITTED: ModelOutageNotSubmitted = Object.freeze({
  kind: 'not-submitted',
  reason: 'MODEL_OUTAGE',
});

export function isModelOutageNotSubmitted(value: unknown): value is ModelOutageNotSubmitted {
  const record = value as Partial<ModelOutageNotSubmitted> | null | undefined;
  return record?.kind === 'not-submitted' && record.reason === 'MODEL_OUTAGE';
}

/** Rejects when the route's model is in outage. Only managed models have outages, and none are served yet. */
export async function assertModelHealthAvailable(_profile: string | undefined, _route?: ModelRoute): Promise<void> {}
