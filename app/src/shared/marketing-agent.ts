import type { Agent } from './records/basics.ts';

/** Whether this agent does the marketing: the platform made or marked it for that, or its role is "marketing". */
export function isMarketingAgent({ metadata, role }: Agent): boolean {
  return (
    metadata?.created_from === 'audience_marketing_auto' ||
    metadata?.marketing_default === true ||
    role?.trim().toLowerCase() === 'marketing'
  );
}
