import type { Agent } from './records/basics.ts';

/** The owner's marketing agent: the one the platform makes on first use, or one that stands for it. */
export function isMarketingAgent({ metadata, role }: Agent): boolean {
  return (
    metadata?.created_from === 'audience_marketing_auto' ||
    metadata?.marketing_default === true ||
    role?.trim().toLowerCase() === 'marketing'
  );
}
