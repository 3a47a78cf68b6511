import { MAIN_BUSINESS, type Business } from '../../../../shared/records/basics.ts';
import { qv2In } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';

export const businesses = {
  /** The owner's businesses; empty until they were read. */
  items: [] as Business[],
  /** The id of the open business. */
  selected: MAIN_BUSINESS,
  /** True once the list was read and the open business is known. */
  ready: false,
};

/**
 * Returns the calls to the main process for the open business. Use this function when a view is built or an action
 * begins, never after a wait, and keep the result: all calls are then for the same business, even if the owner opens
 * another one.
 */
export const qv2OfOpenBusiness = () => qv2In(businesses.selected);

export function businessDisplayName(business: Business | undefined): string {
  return business ? business.name.trim() || t('business_main') : '';
}
