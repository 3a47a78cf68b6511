import type { ComponentProps } from 'react';
import { deferredFeature } from '../../kit/index.ts';

export const CampaignComposer = deferredFeature(
  () => import('../../campaigns/composer.tsx'),
  () => import('../../campaigns/words/he.json'),
);

export type AudienceFieldsProps = Parameters<ComponentProps<typeof CampaignComposer>['audienceFields']>[0];
