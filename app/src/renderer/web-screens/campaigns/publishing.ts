// A draft is published once. Where an answer was lost, the next try learns from the platform what became of the one before.
import type { CampaignForm } from './campaign-form.ts';
import { isPublished, mayHaveBeenDone, type Kept } from './draft-keeper.ts';

/** "as it was": an earlier try had worked after all, and what was changed since isn't in it. */
export type Published = 'as it is' | 'as it was';

export function openPublishing(send: (form: CampaignForm, draft: Kept) => Promise<unknown>) {
  /** Sent, and never answered. */
  let unsure = '';

  /** Fails as the platform does. */
  return async (form: CampaignForm, saveDraft: () => Promise<Kept>): Promise<Published> => {
    const text = JSON.stringify(form);
    let isSent = false;
    try {
      const draft = await saveDraft();
      isSent = true;
      await send(form, draft);
      return 'as it is';
    } catch (failure) {
      if (isSent && mayHaveBeenDone(failure)) unsure = text;
      if (!unsure || !isPublished(failure)) throw failure;
      return unsure === text ? 'as it is' : 'as it was';
    }
  };
}
