/** Whoever may no longer write gets no task's results either. */
export async function endDelivery(platform: string, userIds: readonly string[], profile: string): Promise<void> {
  const api = window.ostrelAPI;
  const stored = await api.getEnv(profile);
  const isOut = (id: string | undefined) => id !== undefined && userIds.includes(id);
  // Most of the work is skipped unless some stored value is exactly one of these ids.
  if (!Object.values(stored).some(isOut)) return;
  const targets = await api.listCronDeliveryTargets(profile);
  const home = targets.find(({ id }) => id === platform)?.home_env_var;
  // Only the platform's own home variable is emptied, and only if it holds one of the ids.
  if (home && isOut(stored[home])) await api.setEnv(home, '', profile);
}
