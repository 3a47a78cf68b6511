// The campaign composer's calls to the platform.
import { route } from '../../../shared/platform-path.ts';
import { orFound } from '../../shared/unanswered.ts';
import { asList, asNumber, asRecord, asText } from '../../screens/host/index.ts';
import { countRecipients } from '../messages/recipient-count.ts';
import { messageApi, type Request } from '../messages/requests.ts';
import type { CampaignDraft, DraftStore } from './draft-keeper.ts';
import { campaignAudienceFilters, campaignSavePayload, isSaved, type CampaignForm } from './campaign-form.ts';
import { readTest } from './test-outcome.ts';

export type CampaignApi = ReturnType<typeof campaignApi>;

const newCampaign = {
  email: route`/api/audience/campaigns/email`,
  sms: route`/api/audience/campaigns/sms`,
  whatsapp_template: route`/api/audience/campaigns/whatsapp-template`,
};

export function campaignApi(request: Request) {
  const drafts: DraftStore = {
    async put({ id, revision, form }) {
      const answer = await request(route`/api/audience/campaign-drafts/${id}`, {
        method: 'PUT',
        body: { form, expected_revision: revision },
      });
      const { draft } = asRecord(answer);
      const now = asNumber(asRecord(draft).revision);
      if (!now) throw new Error('Draft save failed');
      return { id: asText(asRecord(draft).id) || id, revision: now };
    },
    async get(id) {
      const { draft } = asRecord(await request(route`/api/audience/campaign-drafts/${id}`));
      return { revision: asNumber(asRecord(draft).revision), form: asRecord(draft).form };
    },
  };

  const planned = async (id: string) =>
    asRecord(asRecord(await request(route`/api/audience/campaigns/${id}`)).campaign);

  return {
    drafts,
    /** A planned send as the platform has it now. */
    planned,
    writing: messageApi(request),
    /** How many contacts the campaign would reach now. */
    countAudience: (form: CampaignForm) =>
      countRecipients(request, campaignAudienceFilters(form), form.channel),
    /** Confirms the campaign, which then goes out at its time. The platform accepts this only once for each draft. */
    confirm: (form: CampaignForm, { id, revision }: Pick<CampaignDraft, 'id' | 'revision'>) =>
      request(newCampaign[form.channel as keyof typeof newCampaign], {
        method: 'SET',
        body: { ...campaignSavePayload(form), draft_id: id, draft_revision: revision },
      }),
    /** Changes a planned send, unless it has changed since it was read. If no answer comes, the send is read again. */
    reschedule(form: CampaignForm, id: string, expected_updated_at: string) {
      const path = route`/api/audience/campaigns/${id}/schedule`;
      const body = { ...campaignSavePayload(form), expected_updated_at };
      return orFound(
        path,
        () => request(path, { method: 'PATCH', body }),
        async () => {
          const now = await planned(id);
          return now.updated_at !== expected_updated_at && isSaved(now, form) ? now : undefined;
        },
      );
    },

    sendTest: async (body: object & { request_id: string }) =>
      readTest(await request(route`/api/audience/test-send`, { method: 'SET', body })),
    testSend: async (id: string) => readTest(await request(route`/api/audience/campaigns/${id}`)),
    replyAgents: async () =>
      asList(asRecord(await request(route`/api/audience/dashboard`)).reply_agents).map((one) => ({
        id: asText(asRecord(one).id),
        name: asText(asRecord(one).name),
      })),
  };
}
