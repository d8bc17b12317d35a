/*
 * Declares the requests that set up, configure, start and stop Kavrin, and those that read its
 * status and logs.
 */
import type { KavrinResult, KavrinStatus } from '../../shared/office.ts';
import { call } from '../channel.ts';

/**
 * Setup and `kavrin-start-all` answer with a `KavrinResult`. The other starts, the stops and the
 * setters answer with a bare boolean, which has no room for a reason.
 */
export const officeChannels = {
  'kavrin-status': call<[], KavrinStatus>(),
  /** Tells how far it is by `kavrin-setup-progress`. */
  'kavrin-setup': call<[], KavrinResult>(),
  'kavrin-get-port': call<[], number>(),
  'kavrin-set-port': call<[port: number], boolean>(),
  'kavrin-get-ws-url': call<[], string>(),
  /** False for an address with a control character. */
  'kavrin-set-ws-url': call<[address: string], boolean>(),
  'kavrin-start-all': call<[profile?: string], KavrinResult>(),
  'kavrin-stop-all': call<[], boolean>(),
  'kavrin-get-logs': call<[], string>(),
  'kavrin-start-dev': call<[], boolean>(),
  'kavrin-stop-dev': call<[], boolean>(),
  'kavrin-start-adapter': call<[], boolean>(),
  'kavrin-stop-adapter': call<[], boolean>(),
};
