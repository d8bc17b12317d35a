import { existsSync } from 'node:fs';

type Environment = Record<string, string | undefined>;

/**
 * Whether the window belongs on the X server though there is Wayland. There the browser ignores GTK_IM_MODULE, and
 * under some compositors Chinese then can't be typed. Other variables name an input method in sessions that do without.
 */
export function belongsOnX(platform: NodeJS.Platform, env: Environment, exists = existsSync): boolean {
  if (platform !== 'linux' || !env.WAYLAND_DISPLAY || !/^(?:fcitx5?|ibus)$/.test(env.GTK_IM_MODULE ?? '')) return false;
  const display = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? '')?.[1];
  return display !== undefined && exists(`/tmp/.X11-unix/X${display}`);
}
