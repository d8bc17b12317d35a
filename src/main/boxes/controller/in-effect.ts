/*
 * Turns a saved snapshot into what the status shows, working on a copy so that the saved one keeps
 * its states. The order counts: server rows are corrected first, then two features take their
 * state from those rows, and a pending adoption marks the rest last.
 */
import { type BoxFeature, type BoxSnapshot, FEATURE_SERVICES } from '../../../shared/boxes/snapshot.ts';
import type { Activation } from './activation.ts';

type Adoption = Pick<Activation, 'pendingAdoption' | 'reached' | 'awaitsChat'>;

/** How much of a box's saved settings the engines use at this moment. */
export function inEffect(saved: BoxSnapshot, { pendingAdoption: pending, reached, awaitsChat }: Adoption): BoxSnapshot {
  const snapshot = structuredClone(saved);
  const { features, models, mcpServers = [] } = snapshot;
  const waiting = { state: 'pending', code: pending?.code } as const;
  for (const row of mcpServers.filter(({ state }) => state === 'configured')) {
    // Undefined means not known yet, which counts as waiting only while a chat is awaited;
    // otherwise the row stays configured.
    const isReached = reached.get(row.name);
    if (pending || (awaitsChat && isReached === undefined))
      Object.assign(row, { ...waiting, stage: 'awaiting-adoption' });
    else if (isReached === false) Object.assign(row, { state: 'unavailable', code: 'mcp-not-connected' });
  }
  for (const name of ['video', 'knowledgeBase'] as const) {
    const rows = mcpServers.filter((row) => (FEATURE_SERVICES[name] as readonly string[]).includes(row.name));
    // One configured row is enough: with one unavailable and one configured, the feature stays
    // configured. Without rows it keeps its own state.
    const { state, code }: BoxFeature = rows.find((row) => row.state === 'configured') ?? rows[0] ?? features[name];
    if (features[name].state === 'configured') features[name] = { state, code };
  }
  if (!pending) return snapshot;
  for (const model of models) model.configured = false;
  for (const feature of Object.values(features)) {
    if (feature.state === 'configured' || feature.state === 'partial') Object.assign(feature, waiting);
  }
  return snapshot;
}
