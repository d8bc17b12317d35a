import { vi } from 'vitest';

// A busy machine takes its time to start a browser and to draw windows.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 60_000 } } });
