/*
 * Loads the default locale before the tests run, and after each one unmounts what was rendered and
 * resets storage, stubbed globals and timers.
 */
import { cleanup, configure } from '@testing-library/react';
import { afterEach, vi } from 'vitest';
import { DEFAULT_ACTIVE_LOCALE, loadLocale } from '../shared/i18n/index.ts';

configure({ asyncUtilTimeout: 120_000 });
await loadLocale(DEFAULT_ACTIVE_LOCALE);
Object.defineProperty(navigator, 'userActivation', { value: { hasBeenActive: false } }); // happy-dom lacks it

afterEach(() => {
  cleanup();
  localStorage.clear();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});
