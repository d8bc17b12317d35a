import type { KavrinResult, OfficeFailure } from '../../shared/office.ts';
import type { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';

export const describeFailure = ({ code, values }: OfficeFailure, t: ReturnType<typeof useI18n>['t']) =>
  t(`office.failures.${code}`, values);

/** Why a request didn't succeed, also when it was refused; undefined when it did. */
export const failureOf = (request: Promise<KavrinResult>): Promise<OfficeFailure | undefined> =>
  request.then(
    (result) => (result.success ? undefined : result.error),
    (error) => ({ code: 'said', values: { reason: refusalOf(error) } }),
  );
