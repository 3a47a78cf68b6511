import { MAIN_BUSINESS, type Business } from '../../../../shared/records/basics.ts';
import { qv2In } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';

export const businesses = {
  /** Empty until read. */
  items: [] as Business[],
  /** The open one's id. */
  selected: MAIN_BUSINESS,
  /** The list is read and the open business settled. */
  ready: false,
};

/**
 * What runs for the open business. A view takes it when it is built, and an action when it begins: all calls then go there,
 * also when the owner opens another one meanwhile. Never take it again after a wait.
 */
export const qv2Here = () => qv2In(businesses.selected);

export function businessDisplayName(business: Business | undefined): string {
  return business ? business.name.trim() || t('business_main') : '';
}
