import { vi } from 'vitest';

// A busy machine takes its time to start a browser and to draw windows.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000, expect: { poll: { timeout: 10_000 } } });
