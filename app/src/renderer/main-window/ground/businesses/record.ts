import type { Business } from '../../../../shared/records/basics.ts';
import { t } from '../../../words/lookup.ts';

export const businesses = {
  /** Empty until read. */
  items: [] as Business[],
  /** The open one's id. While empty, the account's main business is meant. */
  selected: '',
  /** The list is read and the open business settled. */
  ready: false,
};

export function businessDisplayName(business: Business | undefined): string {
  return business ? business.name.trim() || t('business_main') : '';
}
