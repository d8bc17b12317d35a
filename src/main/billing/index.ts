/** The account's money at the maker's service: balance, top-up orders and the two ledgers. */
import { billingCall } from '../cloud/index.ts';
import { createBillingHandlers } from './handlers.ts';

export const billingHandlers = createBillingHandlers(billingCall);
