import { cleanup } from '@testing-library/react';
import { afterEach, vi } from 'vitest';
import { DEFAULT_ACTIVE_LOCALE, loadLocale } from '../shared/i18n/index.ts';

await loadLocale(DEFAULT_ACTIVE_LOCALE);

afterEach(() => {
  cleanup();
  localStorage.clear();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});
