/** What the page is told of subsystems that aren't there yet. Every channel that stands nowhere rejects instead. */
export const FIXED_ANSWERS = {
  'intranet-status': { phase: 'disabled', profile: 'default', needsAddress: false },
};
