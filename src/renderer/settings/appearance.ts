/*
 * Keeps the theme, font and corner rounding in three places: storage, a store that components
 * subscribe to, and data attributes on the root element. Loading the module reads storage into the
 * store, and its last line puts the result on the page. From then on changeAppearance updates the
 * three together, so a caller passes just the fields that differ.
 */
import { readItem, writeItem } from '../storage.ts';
import { createStore, useStore } from '../store.ts';

const THEME_STORAGE_KEY = 'quorvel-theme';
const FONT_STORAGE_KEY = 'ostrel-font';
const RADIUS_STORAGE_KEY = 'ostrel-rounded';

/** The themes that the style sheets know. */
export const THEMES = [
  { id: 'light', labelKey: 'settings.theme.light' },
  { id: 'dark', labelKey: 'settings.theme.dark' },
  { id: 'github-light', labelKey: 'settings.theme.githubLight' },
  { id: 'solarized-light', labelKey: 'settings.theme.solarizedLight' },
] as const;

export const FONT_OPTIONS = [
  { value: 'manrope', labelKey: 'settings.font.manrope' },
  { value: 'system', labelKey: 'settings.font.system' },
] as const;

const DEFAULT_FONT = 'manrope';

/** "system" follows the light or dark appearance of the desktop. */
export type ThemeChoice = 'system' | (typeof THEMES)[number]['id'];
type FontChoice = (typeof FONT_OPTIONS)[number]['value'];

interface Appearance {
  readonly theme: ThemeChoice;
  readonly font: FontChoice;
  readonly rounded: boolean;
}

function isKnownFont(value: unknown): value is FontChoice {
  return FONT_OPTIONS.some((font) => font.value === value);
}

/**
 * Stored text that matches no known option gives "system" or the default font. Rounding is off
 * only for the exact text "false", so it is on when nothing was stored.
 */
function readAppearance(): Appearance {
  const theme = readItem(THEME_STORAGE_KEY);
  const font = readItem(FONT_STORAGE_KEY);
  return {
    theme: THEMES.find(({ id }) => id === theme)?.id ?? 'system',
    font: isKnownFont(font) ? font : DEFAULT_FONT,
    rounded: readItem(RADIUS_STORAGE_KEY) !== 'false',
  };
}

const chosen = createStore(readAppearance());

/** Writes the choice onto the page, where the style sheets find it. The page's head does the same before the first paint. */
function show(appearance: Appearance) {
  const { dataset } = document.documentElement;
  // "system" means no attribute at all. Assigning undefined instead would leave the text
  // "undefined" there.
  if (appearance.theme === 'system') delete dataset.theme;
  else dataset.theme = appearance.theme;
  dataset.font = appearance.font;
  dataset.radius = appearance.rounded ? 'full' : 'none';
}

export function changeAppearance(change: Partial<Appearance>): void {
  // Fields missing from the change keep their current value, so { font: 'system' } leaves theme
  // and rounding as they were.
  const appearance = { ...chosen.get(), ...change };
  writeItem(THEME_STORAGE_KEY, appearance.theme);
  writeItem(FONT_STORAGE_KEY, appearance.font);
  writeItem(RADIUS_STORAGE_KEY, String(appearance.rounded));
  show(appearance);
  chosen.set(appearance);
}

export function useAppearance(): Appearance {
  return useStore(chosen);
}

show(chosen.get());
