import type { Agent } from './records/basics.ts';

/** Whether this is the owner's marketing agent: the platform's own, or one that has replaced it. */
export function isMarketingAgent({ metadata, role }: Agent): boolean {
  return (
    metadata?.created_from === 'audience_marketing_auto' ||
    metadata?.marketing_default === true ||
    role?.trim().toLowerCase() === 'marketing'
  );
}
