import type { Business } from '../../../shared/records.ts';
import { t } from '../../words/lookup.ts';

export const businesses = {
  /** Empty until read. */
  items: [] as Business[],
  /** The open one's id. While empty, the account's main business is meant. */
  selected: '',
  /** Grows with every change of the open business. Whoever loads something notes it first and drops a late answer. */
  epoch: 0,
  /** The list is read and the open business settled. */
  ready: false,
  /** The last reading failed. */
  failed: false,
};

export function businessDisplayName(business: Business | undefined): string {
  return business ? business.name.trim() || t('business_main') : '';
}
