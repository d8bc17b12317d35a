import type { installChannels } from '../../bridge/channels/install.ts';
import type { Handlers } from '../../bridge/index.ts';
import { readLogs } from '../engine-files/index.ts';
import { runOstrelDoctor, runOstrelDump } from './reports.ts';

const handlers = {
  'run-quorvel-doctor': (profile) => runOstrelDoctor(profile),
  'run-quorvel-dump': (profile) => runOstrelDump(profile),
  'read-logs': (file, lines) => readLogs(file, lines),
} satisfies Handlers<typeof installChannels>;

/** Answers from the engine that lies on this machine, also while another one is used. */
export const diagnosticsHandlers = { local: handlers, http: handlers };
