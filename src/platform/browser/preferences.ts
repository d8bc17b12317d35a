import { fieldsOf } from '../../shared/record.ts';

type Settings = Record<string, unknown>;

/** What the browser must not do in our window: offer to keep passwords and addresses, translate, fetch a dictionary, load ahead. */
const FIXED: [path: string[], value: unknown][] = [
  [['credentials_enable_service'], false],
  [['translate', 'enabled'], false],
  [['autofill', 'profile_enabled'], false],
  [['autofill', 'credit_card_enabled'], false],
  // Speculation rules would reach hosts that the page's policy forbids. 2 is "never".
  [['net', 'network_prediction_options'], 2],
  [['spellcheck', 'dictionary'], ''],
];

/** Sets the fixed values, and the window's place where the browser has none yet. False when all was right already. */
export function adjustPreferences(settings: Settings, placementKey: string, placement: object): boolean {
  const missing = FIXED.filter(([path, value]) => at(settings, path.slice(0, -1))[path.at(-1) as string] !== value);
  for (const [path, value] of missing) at(settings, path.slice(0, -1))[path.at(-1) as string] = value;
  const places = at(settings, ['browser', 'app_window_placement']);
  if (places[placementKey]) return missing.length > 0;
  places[placementKey] = placement;
  return true;
}

/** The record at that path, made where there is none. */
function at(settings: Settings, path: string[]): Settings {
  let record = settings;
  for (const name of path) {
    record = record[name] = fieldsOf(record[name]);
  }
  return record;
}
