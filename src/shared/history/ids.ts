/** Rows of the engine's store have positive ids; rows that the application adds count down from these. */
export const SYNTHETIC_ID_BASE = -900_000_000;
export const ERROR_SYNTHETIC_ID_BASE = -800_000_000;
export const BACKGROUND_SYNTHETIC_ID_BASE = -700_000_000;
export const SIDECAR_BACKGROUND_SYNTHETIC_ID_BASE = -600_000_000;

/** True for the question and the answer of a background task, and for nothing else. */
export const isBackgroundSessionHistoryRow = (id: number): boolean =>
  id > ERROR_SYNTHETIC_ID_BASE && id <= SIDECAR_BACKGROUND_SYNTHETIC_ID_BASE;

/** True for a row of the transcript that a conversation had before its stored rows. */
export const isContinuationRow = (id: number): boolean => id <= SYNTHETIC_ID_BASE;
