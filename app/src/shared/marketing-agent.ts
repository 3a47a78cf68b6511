import type { Agent } from './records/basics.ts';

/**
 * Whether this is the owner's marketing agent: the one that the platform makes on first use, or another agent that has
 * replaced it.
 */
export function isMarketingAgent({ metadata, role }: Agent): boolean {
  return (
    metadata?.created_from === 'audience_marketing_auto' ||
    metadata?.marketing_default === true ||
    role?.trim().toLowerCase() === 'marketing'
  );
}
