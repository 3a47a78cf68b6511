// Confirming a campaign: what is checked, asked, stored and sent, in this order, and what follows from each answer.
import { messageOf } from '../../../shared/error-mark.ts';
import type { Speech } from '../runtime/index.ts';
import { withPastTimesNow, departureOf } from '../messages/departure-times.ts';
import { campaignSavePayload, type CampaignForm } from './campaign-form.ts';
import type { StoredDraft } from './draft-keeper.ts';
import { openPublishing, openReplanning, type PlannedSend } from './publishing.ts';
import type { CampaignApi } from './requests.ts';
import { whatIsMissing, type CheckContext, type StepId } from './steps.ts';

/** If not confirmed: the problem, and the step of the composer in which the owner can fix it. */
type Outcome = 'confirmed' | { problem: string; step?: StepId };

interface Asked {
  /** Translates into the current language, which may have changed since the composer was opened. */
  say: Speech['say'];
  /** Asks whether messages whose planned time has passed may go out right away. */
  isWantedNow(): Promise<boolean>;
  /** Called when sending begins. From then on, the owner can't change anything. */
  onSending(): void;
  /** Whether the owner sees the current recipients and texts. If not, they are shown, and nothing is sent. */
  isShown(): Promise<boolean>;
  saveDraft(): Promise<StoredDraft>;
}

/** `planned` is the planned send that the owner changes. Without it, a draft becomes a campaign, and only once. */
export function openConfirming(
  api: Pick<CampaignApi, 'confirm' | 'planned' | 'reschedule'>,
  planned: PlannedSend | undefined,
) {
  const publish = openPublishing((form, draft) => api.confirm(withPastTimesNow(form), draft));
  const replan = planned && openReplanning(api, planned);
  let isRunning = false;

  async function send(form: CampaignForm, { say, saveDraft }: Asked): Promise<Outcome> {
    try {
      if (replan) await replan(withPastTimesNow(form));
      else if ((await publish(form, saveDraft)) === 'as it was')
        return {
          problem: say(
            'This campaign was already confirmed, without your latest changes. Find it under Campaigns.',
          ),
        };
      return 'confirmed';
    } catch (failure) {
      return { problem: messageOf(failure) };
    }
  }

  /** Returns undefined if the owner presses again while the campaign is still being confirmed. */
  return async (
    form: CampaignForm,
    around: Omit<CheckContext, 'isEditing'>,
    asked: Asked,
  ): Promise<Outcome | undefined> => {
    if (isRunning) return undefined;
    const missing = whatIsMissing(form, { ...around, isEditing: !!planned }, asked);
    if (missing) return missing;
    isRunning = true;
    try {
      const hasMissed = !!departureOf(campaignSavePayload(form))?.missed.length;
      if (hasMissed && !(await asked.isWantedNow())) return { problem: '', step: 'timing' };
      asked.onSending();
      return (await asked.isShown()) ? await send(form, asked) : { problem: '' };
    } catch (failure) {
      return { problem: messageOf(failure) };
    } finally {
      isRunning = false;
    }
  };
}
