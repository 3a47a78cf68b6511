import { useState } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { useWhileShown } from '../runtime/index.ts';
import { campaignAudienceFilters, type CampaignForm } from './campaign-form.ts';
import type { CampaignApi } from './requests.ts';

const QUIET_MS = 250;

export interface AudienceCount {
  count: number;
  /** Contacts that match, but opted out or can't be reached by this channel. */
  leftOut: number;
  /** Whether the count for the current form is still to come. */
  isLoading: boolean;
  error: string;
}

interface Counting {
  recount(): void;
  /** Shows a count that the caller has already read. */
  put(found: Awaited<ReturnType<CampaignApi['countAudience']>>): void;
}

/** Counts the contacts that the campaign would reach now, a moment after each change. */
export function useAudienceCount(api: CampaignApi, form: CampaignForm): AudienceCount & Counting {
  const [turn, setTurn] = useState(0);
  const key = `${turn} ${JSON.stringify(campaignAudienceFilters(form))}`;
  const [answer, setAnswer] = useState({ key: '', count: 0, leftOut: 0, error: '' });
  const isNobody = form.audience_scope === 'lists' && !form.list_ids.length;

  useWhileShown(
    ({ later, newest }) => {
      if (isNobody) return;
      const isWanted = newest()();
      later(QUIET_MS, async () => {
        const found = await api.countAudience(form).then(
          ({ people, leftOut }) => ({ key, count: people, leftOut, error: '' }),
          (failure: unknown) => ({ key, count: 0, leftOut: 0, error: messageOf(failure) }),
        );
        if (isWanted()) setAnswer(found);
      });
    },
    [key, isNobody],
  );

  const recount = () => setTurn((before) => before + 1);
  const put: Counting['put'] = ({ people, leftOut }) => setAnswer({ key, count: people, leftOut, error: '' });
  if (isNobody) return { count: 0, leftOut: 0, isLoading: false, error: '', recount, put };
  const isCurrent = answer.key === key;
  const { count, leftOut, error } = answer;
  return { count, leftOut, isLoading: !isCurrent, error: isCurrent ? error : '', recount, put };
}
