/** The bench opens its windows on the screen that it is given, and unseen where there is none. */
const unseen = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;

export const screen = { headless: unseen, env: { QUORVEL_HEADLESS: unseen ? '1' : '' } };
