/*
 * Gives each command in the menu a picture. Drawings made here and names from the shared icon set
 * stand side by side in one table, which is turned into a map from command name to drawing.
 * CommandIcon looks the name up there, falls back on the category, and renders either kind.
 */
import { Icon, type IconName, icon } from '../../ui/index.ts';
import type { CommandCategory } from './types.ts';

const circle = { cx: 12, cy: 12, r: 8.5 };
/**
 * The return type is spelled out because inference would widen the pair to a plain array, which is
 * no tuple of tag and attributes.
 */
const path = (d: string): ['path', { d: string }] => ['path', { d }];

/**
 * The second half mirrors the first about x = 12: the horizontal steps change sign and the sweep
 * flags go from 0 to 1.
 */
const Brain = icon('Brain', [
  path(
    'M12 6.5a3 3 0 0 0-5.7-.6 3.5 3.5 0 0 0-1.6 6 3.5 3.5 0 0 0 1.8 5.7A2.9 2.9 0 0 0 12 17zm0 0a3 3 0 0 1 5.7-.6 3.5 3.5 0 0 1 1.6 6 3.5 3.5 0 0 1-1.8 5.7A2.9 2.9 0 0 1 12 17',
  ),
]);
const Coins = icon('Coins', [
  ['circle', { cx: 9.5, cy: 9.5, r: 5.5 }],
  path('M17.8 10.1a5.5 5.5 0 1 1-7.7 7.7M9.5 7.5v4'),
]);
const Compass = icon('Compass', [['circle', circle], path('m15.5 8.5-2 5-5 2 2-5z')]);
const Crossed = icon('Crossed', [['circle', circle], path('m9 9 6 6m0-6-6 6')]);
/**
 * After the z the pen is back at 8,19.5, so "m0 0h12" draws the base line from there to x = 20.
 */
const Eraser = icon('Eraser', [
  path(
    'm8 19.5-3.5-3.5a1.5 1.5 0 0 1 0-2.1l9-9a1.5 1.5 0 0 1 2.1 0l4 4a1.5 1.5 0 0 1 0 2.1L11 19.5zm0 0h12M8.5 10l6 6',
  ),
]);
const NewChat = icon('NewChat', [
  path('M6 5h12a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H9l-5 3.5V7a2 2 0 0 1 2-2zm6 3.5v5M9.5 11h5'),
]);
const Robot = icon('Robot', [
  ['rect', { x: 5, y: 8, width: 14, height: 11, rx: 2.5 }],
  path('M12 8V4.5M9.5 12.5v2m5-2v2M2.5 12.5v2m19-2v2'),
]);
const SideQuestion = icon('SideQuestion', [
  path(
    'M6 4h12a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H9l-5 3.5V6a2 2 0 0 1 2-2zm4 4.8a2 2 0 1 1 2.8 1.8c-.5.2-.8.6-.8 1m0 2.4v.1',
  ),
]);

type Drawing = IconName | typeof Robot;

const NAMES: [Drawing, string][] = [
  [NewChat, 'new'],
  [Eraser, 'clear'],
  [SideQuestion, 'btw bg background'],
  [Coins, 'usage'],
  [Robot, 'model yuanbao'],
  [Compass, 'steer browse discover'],
  [Brain, 'memory learn'],
  ['done', 'approve'],
  [Crossed, 'deny'],
  ['bolt', 'fast yolo'],
  ['question', 'help commands'],
  ['gear', 'settings'],
  ['info', 'status version'],
  ['refresh', 'reset retry reload-skills'],
  ['package', 'compact compress'],
  ['undo', 'undo'],
  ['log', 'debug'],
  ['pin', 'goal'],
  ['clock', 'queue'],
  ['download', 'update'],
  ['globe', 'web'],
  ['image', 'image'],
  ['terminal', 'code shell'],
  ['file', 'file'],
  ['wrench', 'tools'],
  ['puzzle', 'skills'],
  ['board', 'kanban'],
  ['calendar', 'schedules'],
  ['star', 'curator'],
  ['people', 'agents'],
  ['key', 'providers'],
  ['server', 'gateway'],
  ['user', 'persona whoami'],
  ['mic', 'voice'],
  ['levels', 'weights-and-biases'],
  ['link', 'xurl'],
  ['play', 'youtube-content'],
  ['book', 'explain-selection'],
];

/**
 * Names are parted by single spaces, so "btw bg background" gives three entries with one drawing.
 * A name listed twice would keep its last drawing.
 */
const ICON_MAP = new Map(NAMES.flatMap(([drawing, names]) => names.split(' ').map((name) => [name, drawing] as const)));

const CATEGORY_DEFAULTS: Record<CommandCategory, Drawing> = {
  chat: NewChat,
  agent: Robot,
  tools: 'wrench',
  info: 'info',
};

export function CommandIcon({ name, category }: { name: string; category: CommandCategory }) {
  // The name comes without its slash. The variable needs its capital, or JSX would take it for an
  // HTML tag.
  const Drawing = ICON_MAP.get(name) ?? CATEGORY_DEFAULTS[category];
  return typeof Drawing === 'string' ? (
    <Icon name={Drawing} />
  ) : (
    <Drawing size={16} strokeWidth={1.4} absoluteStrokeWidth />
  );
}
