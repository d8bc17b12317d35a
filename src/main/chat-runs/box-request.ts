import type { ModelRoute } from '../../shared/models/model-route.ts';
import { isRemoteMode } from '../engine-state/index.ts';
import { effectiveModelRoute } from '../model-library/index.ts';
import { type Transport, TurnFailure } from './turn.ts';

/** For a route that is a box's: what to call at the turn's end. */
export type CaptureModelRequest = (profile: string, route: ModelRoute) => ((error?: string) => void) | undefined;

/** Tells how each turn on a box's model has ended: a box that seems gone is then looked for. */
export const tellingTheBox =
  (capture: CaptureModelRequest, send: Transport): Transport =>
  async (turn, callbacks) => {
    const finish = isRemoteMode() ? undefined : capture(turn.profile, effectiveModelRoute(turn.profile, turn.override));
    try {
      await send(turn, callbacks);
      finish?.();
    } catch (failure) {
      finish?.(failure instanceof TurnFailure ? failure.message : undefined);
      throw failure;
    }
  };
