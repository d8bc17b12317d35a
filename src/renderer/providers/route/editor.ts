import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { createLatest } from '../../latest.ts';
import { createStore } from '../../store.ts';
import { whenKeptWaiting } from '../kept-waiting.ts';
import { createProfileKeys, type ProfileKeys } from '../keys/profile-keys.ts';
import { lacksKey } from '../lacks-key.ts';
import { type CommitFailure, createRouteCommit } from './commit.ts';
import {
  type ActiveRoute,
  activeRouteOf,
  draftOf,
  keyVariableOf,
  keyWaitsForBinding,
  missingIn,
  type RouteDraft,
  withProvider,
} from './draft.ts';
import { planRoute } from './plan.ts';

interface RouteEditorState {
  status: 'loading' | 'ready' | 'unreadable';
  active: ActiveRoute;
  draft: RouteDraft;
  /** Typed for a server that gets it with its binding. Until something is typed, the stored key is shown. */
  waitingKey?: string;
  /** The draft is the user's: no reading replaces it. */
  editing: boolean;
  /** "waiting": for the end of what the agent is at. */
  committing?: 'saving' | 'waiting';
  /** The fields that the last attempt found wanting. */
  missing: readonly (keyof RouteDraft)[];
  failure?: CommitFailure;
  /** What "saveFailed" came from. */
  cause?: unknown;
  saved: boolean;
}

export type RouteEditor = ReturnType<typeof createRouteEditor>;

const NO_ROUTE: ActiveRoute = { provider: 'auto', model: '', baseUrl: '', managed: false };

/** A profile's default route, and the edit of it. `local`: the engine runs on this machine. */
export function createRouteEditor(profile: string, local: boolean) {
  const keys = createProfileKeys(profile);
  const state = createStore<RouteEditorState>({
    status: 'loading',
    active: NO_ROUTE,
    draft: draftOf(NO_ROUTE),
    editing: false,
    missing: [],
    saved: false,
  });
  const set = (changes: Partial<RouteEditorState>) => state.update((old) => ({ ...old, ...changes }));
  const commit = createRouteCommit(profile);
  let library: readonly SavedModel[] = [];
  const loads = createLatest();
  /** An attempt that failed may have left another route than `active`. */
  let attempted = false;

  const keyVariable = () => keyVariableOf(state.get().draft, state.get().active, local);

  /** What the editor's own field has stored, by variable: a key saves itself while it is typed. */
  const given = new Map<string, { before: string; typed: string }>();
  /** The keys for that field. The page has others for the same variables, and what they store is none of the edit's. */
  const ownKeys: ProfileKeys = {
    ...keys,
    change(variable, typed) {
      const [current = '', last] = [keys.values.get()[variable], given.get(variable)];
      given.set(variable, { before: last?.typed === current ? last.before : current, typed });
      keys.change(variable, typed);
    },
  };

  async function load(): Promise<void> {
    if (state.get().committing) return;
    const isNewest = loads.begin();
    const [hasKeys, config, rows] = await Promise.all([
      keys.load(true),
      window.ostrelAPI.getModelConfig(profile).catch(() => undefined), // "unreadable", or what was read before.
      window.ostrelAPI.listModels(profile).catch(() => library), // The route can be edited without them.
    ]);
    if (!isNewest()) return;
    library = rows;
    const { editing, status } = state.get();
    if (editing) return;
    if (!config || !hasKeys) return set({ status: status === 'ready' ? status : 'unreadable' });
    set({ status: 'ready', active: activeRouteOf(config, rows), draft: draftOf(config) });
  }

  function edit(changes: Partial<RouteDraft>): void {
    const { draft, missing } = state.get();
    const next = { ...draft, ...changes };
    set({ draft: next, editing: true, missing: missing.filter((field) => missingIn(next).includes(field)) });
  }

  /** What was typed for one server isn't meant for the next. */
  function choose(provider: string): void {
    const { draft } = state.get();
    const next = withProvider(draft, provider);
    if (next.provider !== draft.provider || next.baseUrl !== draft.baseUrl) set({ waitingKey: undefined });
    edit(next);
  }

  const holdKey = (waitingKey: string) => set({ waitingKey });

  /** A box's route can't be changed, only replaced by one of the user's own. */
  function open(): void {
    if (state.get().status !== 'ready') return;
    if (state.get().active.boxReadOnly) set({ active: NO_ROUTE, draft: { ...draftOf(NO_ROUTE), provider: 'custom' } });
    set({ editing: true, saved: false });
  }

  /** Where something else stands by now, somebody else has put it there. */
  async function takeKeysBack(): Promise<void> {
    const taken = [...given];
    given.clear();
    // After half a switch, the new key may be the one in force.
    if (attempted || taken.length === 0) return;
    await keys.flush();
    if (!(await keys.load(true))) return;
    for (const [variable, { before, typed }] of taken)
      if (keys.values.get()[variable]?.trim() === typed.trim()) keys.change(variable, before);
    await keys.flush();
  }

  async function cancel(): Promise<void> {
    const done = takeKeysBack();
    attempted = false;
    set({ editing: false, draft: draftOf(state.get().active), waitingKey: undefined, missing: [], failure: undefined });
    await done;
    await load();
  }

  async function save(): Promise<Pick<RouteEditorState, 'failure' | 'cause'>> {
    if (!(await keys.load()) || !(await keys.flush())) return { failure: 'saveFailed', cause: keys.refusal() };
    const { draft, active, waitingKey } = state.get();
    const env = keys.values.get();
    const variable = keyVariable();
    const storedKey = keys.hasSavedChange(variable) ? env[variable]?.trim() : undefined;
    const isOwnServers = keyWaitsForBinding(draft, active, local);
    const typedKey = isOwnServers ? waitingKey?.trim() : storedKey;
    const isRefused = isOwnServers && (await lacksKey(profile));
    const plan = planRoute({ draft, active, library, env, typedKey, isRefused });
    if (plan.unchanged && !attempted) return {};

    attempted = true;
    const outcome = await commit(plan);
    if (!outcome.ok) return { failure: outcome.code, cause: outcome.cause };
    attempted = false;
    keys.forgetChange(variable);
    set({ active: activeRouteOf(outcome.route, library), draft: draftOf(outcome.route), saved: true });
    return {};
  }

  /** True once the draft is the route in force. Otherwise the state says why not, and the draft stays. */
  async function completeModelEdit(): Promise<boolean> {
    const { status, committing, active, draft } = state.get();
    if (committing || status !== 'ready' || active.boxReadOnly) return false;
    const missing = missingIn(draft);
    set({ missing, failure: undefined, saved: false });
    if (missing.length > 0) return false;

    loads.forget();
    set({ committing: 'saving', editing: true });
    const isThrough = whenKeptWaiting(profile, () => set({ committing: 'waiting' }));
    const { failure, cause } = await save();
    isThrough();
    set({ committing: undefined, editing: failure !== undefined, failure, cause });
    if (failure) return false;
    // The next edit neither takes these keys back nor gives them to another server.
    given.clear();
    set({ waitingKey: undefined });
    void load(); // A binding keeps the key under a name of its own.
    return true;
  }

  return {
    profile,
    local,
    keys,
    ownKeys,
    state,
    keyVariable,
    load,
    edit,
    choose,
    holdKey,
    open,
    cancel,
    completeModelEdit,
  };
}
