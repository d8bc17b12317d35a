/** A press that comes sooner after a change was meant for what stood there before. */
export const SETTLING_MS = 600;
