// Publishes a draft only once, and changes a planned send only if nobody else has changed it. If an answer was lost,
// the next try first asks the platform whether the earlier one worked.
import { isSaved, type CampaignForm } from './campaign-form.ts';
import { isPublished, mayHaveBeenDone, type StoredDraft } from './draft-keeper.ts';
import type { CampaignApi } from './requests.ts';

/** "as it was": an earlier try to publish had worked, so the published campaign lacks the changes made since. */
type Published = 'as it is' | 'as it was';

export function openPublishing(send: (form: CampaignForm, draft: StoredDraft) => Promise<unknown>) {
  /** The campaign's form, as JSON, from a try that got no answer. */
  let unanswered = '';

  /** Saves and publishes the campaign. Throws the platform's refusal. */
  return async (form: CampaignForm, saveDraft: () => Promise<StoredDraft>): Promise<Published> => {
    const text = JSON.stringify(form);
    let isSent = false;
    try {
      const draft = await saveDraft();
      isSent = true;
      await send(form, draft);
      return 'as it is';
    } catch (failure) {
      if (isSent && mayHaveBeenDone(failure)) unanswered = text;
      if (!unanswered || !isPublished(failure)) throw failure;
      return unanswered === text ? 'as it is' : 'as it was';
    }
  };
}

/** A confirmed campaign that still waits for its time. */
export interface PlannedSend {
  id: string;
  /** The send's `updated_at` when the owner opened it. */
  updatedAt: string;
}

export function openReplanning(
  api: Pick<CampaignApi, 'planned' | 'reschedule'>,
  { id, updatedAt }: PlannedSend,
) {
  let expected = updatedAt;
  let unanswered: CampaignForm | undefined;

  /** Changes the planned send. Throws the platform's refusal. */
  return async function replan(form: CampaignForm): Promise<void> {
    try {
      await api.reschedule(form, id, expected);
    } catch (failure) {
      if (mayHaveBeenDone(failure)) unanswered = form;
      else if (unanswered) {
        // the owner's own last try, whose answer was lost, may have changed the send
        const there = await api.planned(id);
        if (there.updated_at !== expected && isSaved(there, unanswered)) {
          expected = String(there.updated_at);
          unanswered = undefined;
          return isSaved(there, form) ? undefined : replan(form);
        }
      }
      throw failure;
    }
  };
}
