import type { Business } from '../../../../shared/records/basics.ts';
import { qv2, qv2In } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';

export const businesses = {
  /** Empty until read. */
  items: [] as Business[],
  /** The open one's id. While empty, the account's main business is meant. */
  selected: '',
  /** The list is read and the open business settled. */
  ready: false,
};

/** For an action of several calls: all go to the business that is open now, also when the owner opens another meanwhile. */
export const qv2Here = () => (businesses.selected ? qv2In(businesses.selected) : qv2);

export function businessDisplayName(business: Business | undefined): string {
  return business ? business.name.trim() || t('business_main') : '';
}
