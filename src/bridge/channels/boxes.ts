import type { BoxConsumer, BoxStatus, PresentationAction, PresentationResult } from '../../shared/boxes/status.ts';
import type { ModelRoute } from '../../shared/models/model-route.ts';
import { call } from '../channel.ts';

type Outcome = { ok: true } | { ok: false; code: string };

export const boxesChannels = {
  /** With an opening profile, a controller that is switched off is first given one more try. */
  'intranet-status': call<[openingProfile?: string, skillsOf?: string], BoxStatus>(),
  'intranet-discover': call<[address?: string], BoxStatus>(),
  'intranet-sync': call<[address?: string, serial?: string], BoxStatus>(),
  /** Allows what these questions of the snapshot ask, and synchronises. */
  'intranet-allow': call<[contextId: string, questions: string[]], BoxStatus>(),
  'intranet-cancel': call<[contextId: string], boolean>(),
  'intranet-disconnect': call<[contextId: string, serial: string], Outcome & { status: BoxStatus }>(),
  'intranet-presentation': call<[action: PresentationAction, contextId: string, id?: string], PresentationResult>(),
  'intranet-skill-copy': call<[id: string, name: string, contextId: string], Outcome>(),
  'intranet-download': call<[], boolean>(),
  /** Null for a route that is no model of the box: there is nothing to end then. */
  'intranet-model-request-begin': call<
    [profile: string | undefined, route: ModelRoute, consumer?: BoxConsumer],
    string | null
  >(),
  'intranet-model-request-end': call<[id: string, error?: string]>(),
};
