/*
 * Answers the page's calls about boxes. Arguments arrive unchecked, so they are tested here before
 * `synchronize`, `search` or the controller gets them. Nothing keeps an activation between calls:
 * the live one is looked up anew, and calls that carry a context id are turned away once that id
 * no longer matches. Turns on a box's model come in pairs: the begin call stores a finish function
 * under a random id, and the end call takes it out and runs it.
 */
import type { boxesChannels } from '../../../bridge/channels/boxes.ts';
import type { Handlers } from '../../../bridge/index.ts';
import type { AppWindow } from '../../../platform/types.ts';
import type { BoxStatus } from '../../../shared/boxes/status.ts';
import { isRecord } from '../../../shared/record.ts';
import { skillTarget } from '../../skills/index.ts';
import { copySharedSkillToPersonal } from '../skills/personal-copy.ts';
import { isOccupied, isUsable, readSharedSkills, shownSkills } from './activation.ts';
import { typedBoxAddress } from './address.ts';
import { recordBoxConsumer } from './adoption.ts';
import type { Boxes } from './controller.ts';
import { allowAsked } from './outcome.ts';
import { updatePresentation } from './presentation.ts';
import { cancelSync, synchronize } from './run.ts';
import { search } from './search.ts';

/**
 * Counted over all windows together. At this number a further begin gets null until a request ends
 * or its window goes.
 */
const MOST_REQUESTS = 128;

interface BoxesHandlersDeps {
  openExternalUrl(address: string): void;
  /** After a synchronisation that the user asked for has put the box's models into the profile. Never rejects. */
  afterSync(status: () => BoxStatus): Promise<void>;
}

export function createBoxesHandlers(boxes: Boxes, deps: BoxesHandlersDeps): Handlers<typeof boxesChannels> {
  const requests = new Map<string, { window: AppWindow; finish(error?: string): void }>();
  const watched = new WeakSet<AppWindow>();

  /** The activation that the page has in mind, if that is still the present one. */
  function meant(contextId: unknown) {
    const it = boxes.live();
    return it && isUsable(it) && it.state.contextId === contextId ? it : undefined;
  }

  // Null and undefined both count as not given, for the address as well as for the serial.
  async function run(looksOnly: boolean, typed?: unknown, serial?: unknown): Promise<BoxStatus> {
    const it = boxes.live();
    if (!it) return boxes.status();
    const address = typedBoxAddress(typed);
    // Blank serials and those over 256 characters become undefined. A valid one is passed on
    // untrimmed.
    const expectedSerial = typeof serial === 'string' && serial.trim() && serial.length <= 256 ? serial : undefined;
    // An argument that was given but can't be used ends the call, or a mistyped address would pass
    // for none at all. The failure is only in this answer; the activation's own state keeps its
    // phase.
    if ((typed != null && !address) || (serial != null && !expectedSerial))
      return { ...boxes.status(), phase: 'failed', code: 'invalid-address' };
    if (looksOnly) await search(it, address);
    else await synchronize(it, { address, expectedSerial, afterSync: () => deps.afterSync(boxes.status) });
    return boxes.status();
  }

  /** A page that is gone can't end its requests. */
  function watch(window: AppWindow): void {
    // Without this, each request begun would add three more listeners to the same window.
    if (watched.has(window)) return;
    watched.add(window);
    const forget = () => {
      // The finish functions are dropped without being run, so a closed page doesn't set off a
      // synchronisation.
      for (const [id, request] of requests) if (request.window === window) requests.delete(id);
    };
    for (const event of ['closed', 'crashed', 'left'] as const) window.on(event, forget);
  }

  return {
    async 'intranet-status'(opening, skillsOf) {
      const status = typeof opening === 'string' ? await boxes.statusForPane(opening) : boxes.status();
      // Read after the await, because opening the pane may just have activated the profile.
      const it = boxes.live();
      const isOther = it && typeof skillsOf === 'string' && skillsOf !== status.profile;
      return isOther ? { ...status, otherSkills: shownSkills(it, skillsOf) } : status;
    },
    'intranet-discover': (address) => run(true, address),
    'intranet-sync': (address, serial) => run(false, address, serial),
    async 'intranet-allow'(contextId, questions) {
      const it = meant(contextId);
      if (!it || !Array.isArray(questions)) return boxes.status();
      // The order matters: while the activation is occupied, `allowAsked` isn't reached and no
      // question is marked as answered.
      if (isOccupied(it) || !allowAsked(it, questions)) throw new Error('not-allowed-yet');
      await synchronize(it, { afterSync: () => deps.afterSync(boxes.status) });
      return boxes.status();
    },
    'intranet-cancel'(contextId) {
      const it = meant(contextId);
      return it !== undefined && cancelSync(it);
    },
    async 'intranet-disconnect'(contextId, serial) {
      // The controller compares context and serial itself. On success it has already activated the
      // profile again, so the status below is that of the new activation.
      const code = await boxes.disconnect(contextId, serial);
      return code ? { ok: false, code, status: boxes.status() } : { ok: true, status: boxes.status() };
    },
    'intranet-presentation'(action, contextId, id) {
      const it = meant(contextId);
      return it ? updatePresentation(it, action, id) : { ok: false, code: 'context-changed' };
    },
    async 'intranet-skill-copy'(id, name, contextId) {
      const it = meant(contextId);
      if (!it) return { ok: false, code: boxes.live() ? 'context-changed' : 'disabled' };
      if (isOccupied(it)) return { ok: false, code: 'busy' };
      const skill = readSharedSkills(it)?.find((loaded) => loaded.id === id);
      if (!skill) return { ok: false, code: 'skill-not-found' };
      // Lets the copy ask again later. It turns false when the activation ends, when another box's
      // snapshot changes the context id, or when a synchronisation occupies it.
      const current = () => meant(contextId) === it && !isOccupied(it);
      return copySharedSkillToPersonal(
        { root: it.root, target: skillTarget(it.state.profile), boxSerialNumber: skill.boxSerialNumber, current },
        id,
        name,
      );
    },
    'intranet-download'() {
      const address = boxes.status().snapshot?.client.downloadUrl;
      if (address) deps.openExternalUrl(address);
      return Boolean(address);
    },
    'intranet-model-request-begin': {
      fromPage({ window }, given, route, consumer) {
        const profile = given || 'default';
        const isRoute =
          isRecord(route) && [route.provider, route.model, route.baseUrl].every((part) => typeof part === 'string');
        const it = boxes.live();
        if (!isRoute || it?.state.profile !== profile || requests.size >= MOST_REQUESTS) return null;
        // Comes before the route is matched, so a consumer is recorded even if the route is none
        // of the box's models and the answer is null.
        if (
          isRecord(consumer?.info) &&
          it.engines.dashboards.namesPresentDashboard(profile, consumer.connectionIdentity)
        )
          recordBoxConsumer(it, consumer.info);
        const finish = boxes.captureModelRequest(profile, route);
        // No model of the snapshot has this route: nothing is stored, and the page has nothing to
        // end.
        if (!finish) return null;
        watch(window);
        const id = crypto.randomUUID();
        requests.set(id, { window, finish });
        return id;
      },
    },
    'intranet-model-request-end': {
      fromPage({ window }, id, error) {
        const request = requests.get(id);
        // An unknown id fails here too, since undefined is no window. One window can't end
        // another's request, and an error that isn't text leaves the request open.
        if (request?.window !== window || (error != null && typeof error !== 'string')) return;
        requests.delete(id);
        // Cut before the controller runs its pattern over the text. A missing error becomes an
        // empty one there and starts no synchronisation.
        request.finish(error?.slice(0, 8192));
      },
    },
  };
}
