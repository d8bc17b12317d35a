/**
 * The account's money at the maker's service: balance, top-up orders and the two ledgers.
 *
 * - Totals are the service's, and its exact text counts. All days are Beijing's.
 * - Orders may be named by numbers too long for JavaScript: ids are read as they were sent.
 */
import { billingCall } from '../cloud/index.ts';
import { createBillingHandlers } from './handlers.ts';

export const billingHandlers = createBillingHandlers(billingCall);
