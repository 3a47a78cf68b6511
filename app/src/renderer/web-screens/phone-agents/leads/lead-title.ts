import type { Facts } from '../activity/records.ts';

/** The caller's name as the fields of the flow call it. Empty when they didn't ask for one. */
export const leadTitle = ({ name, full_name }: Facts): string => name || full_name || '';
