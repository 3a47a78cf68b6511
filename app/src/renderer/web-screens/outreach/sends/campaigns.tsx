import { Activity, useEffect, useEffectEvent } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { asRecord, asText } from '../../../screens/host/index.ts';
import { useScreen } from '../../runtime/index.ts';
import { useAudience, type SectionProps } from '../audience.ts';
import { CampaignDetails } from './campaign-details.tsx';
import { CampaignLibrary } from './campaign-library.tsx';
import { Composing } from './composer-host.tsx';

/** Shows the campaign in the address, else the open composer, else the library. The hidden parts keep their state. */
export default function Campaigns({ query }: SectionProps) {
  const { composing } = useAudience();
  const campaign = query.get('campaign');
  useNamedDraft(query.get('draft') ?? '');
  return (
    <>
      {campaign && <CampaignDetails key={campaign} id={campaign} />}
      {composing && (
        <Activity key={composing.key} mode={campaign ? 'hidden' : 'visible'}>
          <Composing request={composing} />
        </Activity>
      )}
      <Activity mode={campaign || composing ? 'hidden' : 'visible'}>
        <CampaignLibrary />
      </Activity>
    </>
  );
}

/** Opens the draft that the address names. */
function useNamedDraft(id: string) {
  const { api, compose, composing, goToSection } = useAudience();
  const { toast } = useScreen();
  const open = useEffectEvent(async (isWanted: () => boolean) => {
    if (!/^acd_[0-9a-f]{32}$/.test(id) || composing?.draft?.id === id) return;
    try {
      const draft = await api.sends.draft(id);
      if (isWanted()) await compose({ channel: asText(asRecord(draft.form).channel), draft });
    } catch (failure) {
      if (!isWanted()) return;
      toast(messageOf(failure), 'error');
      goToSection('campaigns', {}, { replace: true });
    }
  });
  useEffect(() => {
    let isWanted = true;
    void open(() => isWanted);
    return () => void (isWanted = false);
  }, [id]);
}
