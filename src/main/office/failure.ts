/*
 * Wraps a failure's code and optional values as an unsuccessful result.
 */
import type { KavrinResult, OfficeFailure } from '../../shared/office.ts';

export const failed = (code: OfficeFailure['code'], values?: OfficeFailure['values']): KavrinResult => ({
  success: false,
  error: { code, values },
});
