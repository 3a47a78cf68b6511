import { Activity } from 'react';
import type { SectionProps } from '../audience.ts';
import { CampaignDetails } from './campaign-details.tsx';
import { CampaignLibrary } from './campaign-library.tsx';

/** The library, or the campaign that the address names. Behind that one the library stays as it was. */
export default function Campaigns({ query }: SectionProps) {
  const campaign = query.get('campaign');
  return (
    <>
      {campaign && <CampaignDetails key={campaign} id={campaign} />}
      <Activity mode={campaign ? 'hidden' : 'visible'}>
        <CampaignLibrary />
      </Activity>
    </>
  );
}
