/*
 * Declares the requests that list, create, activate and delete profiles by name. A deletion can
 * give its error in the answer; an activation gives only a boolean.
 */
import type { ProfileCreateResult, ProfileSummary } from '../../shared/engine/profiles.ts';
import { call } from '../channel.ts';

export const profileChannels = {
  'list-profiles': call<[], ProfileSummary[]>(),
  'create-profile': call<[name: string, cloneFrom?: string | null], ProfileCreateResult>(),
  /** False when the engine stayed with its profile. */
  'set-active-profile': call<[name: string], boolean>(),
  'delete-profile': call<[name: string], { success: boolean; error?: string }>(),
};
