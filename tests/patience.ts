/** A full machine takes its time: a wait without a limit of its own ends only where something hangs. */
import { vi } from 'vitest';

const { waitFor, waitUntil } = vi;
const timeout = 120_000;

vi.waitFor = (check, options) => waitFor(check, typeof options === 'number' ? options : { timeout, ...options });
vi.waitUntil = (check, options) => waitUntil(check, typeof options === 'number' ? options : { timeout, ...options });
