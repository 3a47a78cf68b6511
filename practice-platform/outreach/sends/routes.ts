// The routes for campaigns, templates, mail and reports.
import { openSenders } from '../../email-sending/senders.ts';
import type { Ground } from '../../ground.ts';
import { openOutbox } from '../../outbox/outbox.ts';
import { asText, Refusal, timeAt, type Call, type Reply, type Routes } from '../../server/routes.ts';
import { contactWith, found } from '../contact-store.ts';
import type { Audience } from '../records.ts';
import { explore, metrics } from './analytics.ts';
import {
  details,
  experimentOf,
  fileRow,
  folders,
  library,
  messageCopy,
  removeFolder,
  reportHistory,
  reschedule,
  resume,
  saveFolder,
  scheduled,
} from './campaigns.ts';
import { publish, saveDraft, sendTest as sendTestMessage } from './composed.ts';
import { activateGmail, connectGmail, preview, saveDesign, senders, sendTest, smsNumbers } from './mail.ts';
import { check, removeOfficial, resubmit, saveLocal, submit, templatesOf } from './templates.ts';

type Answer = (audience: Audience, call: Call) => unknown;
type Handler = (call: Call) => Promise<Reply>;

interface Given {
  ground: Ground;
  /** Makes a route that answers from the contacts and sends of the caller's account. */
  read(answer: Answer): Handler;
  /** Like `read`, but also logs the attempt. */
  write(operation: string, change: Answer): Handler;
  /** Id of the WhatsApp Business account that a sender's number belongs to. */
  accountOfNumber(call: Call, number: string): string;
}

const BASE = '/api/audience';
const channels = { 'whatsapp-template': 'whatsapp_template', email: 'email', sms: 'sms' } as const;

export function sendsRoutes({ ground, read, write, accountOfNumber }: Given) {
  const { accounts, errands, shared } = ground;
  const outbox = shared(openOutbox);
  const mail = shared(openSenders);
  const failing = new Set<string>();

  /** The WhatsApp business accounts to which the numbers of the chosen senders belong. */
  const accountsOf = (call: Call) => {
    const numbers = Array.isArray(call.body.sender_phone_number_ids) ? call.body.sender_phone_number_ids : [];
    return [...new Set(numbers.map((number) => accountOfNumber(call, asText(number))))];
  };

  const routes: Routes = {
    [`GET ${BASE}/campaign-folders`]: read(folders),
    [`POST ${BASE}/campaign-folders`]: write('campaigns.folder', (audience, { body }) =>
      saveFolder(audience, asText(body.name).trim()),
    ),
    [`PATCH ${BASE}/campaign-folders/{folder}`]: write('campaigns.folder', (audience, { body, ids }) =>
      saveFolder(audience, asText(body.name).trim(), ids.folder),
    ),
    [`DELETE ${BASE}/campaign-folders/{folder}`]: write('campaigns.folder', (audience, { ids }) =>
      removeFolder(audience, ids.folder),
    ),
    [`GET ${BASE}/campaign-library`]: read(library),
    [`PATCH ${BASE}/campaign-library/{kind}/{id}/folder`]: write('campaigns.file', fileRow),
    [`GET ${BASE}/campaign-drafts`]: read(({ sends }, { query }) => {
      const offset = Number(query.get('offset'));
      const end = offset + (Number(query.get('limit')) || 50);
      return {
        drafts: sends.drafts.slice(offset, end).map(({ updated, ...one }) => ({
          ...one,
          updated_at: timeAt(updated),
        })),
        has_more: sends.drafts.length > end,
      };
    }),
    [`GET ${BASE}/campaign-drafts/{draft}`]: read(({ sends }, { ids }) => ({
      draft: found(sends.drafts, ids.draft),
    })),
    [`PUT ${BASE}/campaign-drafts/{draft}`]: write('campaigns.draft', saveDraft),
    ...Object.fromEntries(
      Object.entries(channels).map(([path, channel]) => [
        `POST ${BASE}/campaigns/${path}`,
        write('campaigns.create', (audience, call) => publish(audience, call, channel, accountsOf(call))),
      ]),
    ),
    [`POST ${BASE}/test-send`]: write('campaigns.test', (audience, call) => {
      const account = accountOfNumber(call, asText(call.body.sender_phone_number_id));
      const { id } = sendTestMessage(audience, call, account);
      const answer = details(audience, { ...call, ids: { campaign: id } });
      return { ...answer, campaign: { ...answer.campaign, sender_waba_id: account } };
    }),
    [`GET ${BASE}/campaigns`]: read(({ sends }) => ({
      campaigns: sends.campaigns.slice(0, 100).map(({ id, name }) => ({ id, name })),
    })),
    [`GET ${BASE}/campaigns/scheduled`]: read(scheduled),
    [`GET ${BASE}/campaigns/{campaign}`]: read((audience, call) => {
      const answer = details(audience, call);
      const account = accountOfNumber(call, answer.campaign.sender_phone_number_id);
      return { ...answer, campaign: { ...answer.campaign, sender_waba_id: account } };
    }),
    [`GET ${BASE}/campaigns/{campaign}/email-experiment`]: read(experimentOf),
    [`GET ${BASE}/campaigns/{campaign}/recipients/{recipient}/message`]: read(messageCopy),
    [`POST ${BASE}/campaigns/{campaign}/run`]: write('campaigns.run', resume),
    [`PATCH ${BASE}/campaigns/{campaign}/schedule`]: write('campaigns.schedule', (audience, call) =>
      reschedule(audience, call, accountsOf(call)),
    ),

    [`GET ${BASE}/analytics`]: read(metrics),
    [`GET ${BASE}/analytics/explore`]: read(explore),

    [`GET ${BASE}/report-settings`]: read((audience) => ({
      settings: audience.sends.reportSettings,
      reports: reportHistory(audience),
    })),
    [`PUT ${BASE}/report-settings`]: write('reports.settings', ({ sends }, { body }) => {
      const { enabled, emails, phones, language, sender_phone_number_id } = body;
      const bad = (emails as string[]).find((one) => !/^\S+@\S+\.\S+$/.test(one));
      if (bad) throw new Refusal(422, `This isn’t an email address: ${bad}`);
      Object.assign(sends.reportSettings, { enabled, emails, phones, language, sender_phone_number_id });
      return { settings: { ...sends.reportSettings, template_status: 'APPROVED' } };
    }),

    [`GET ${BASE}/templates`]: read((audience, call) => {
      const number = call.query.get('phone_number_id') ?? '';
      return templatesOf(audience, call.query.get('waba_id') || accountOfNumber(call, number));
    }),
    [`POST ${BASE}/templates/preview`]: read((_, call) => check(call)),
    [`POST ${BASE}/templates/local`]: write('templates.draft', saveLocal),
    [`PUT ${BASE}/templates/local/{template}`]: write('templates.draft', saveLocal),
    [`DELETE ${BASE}/templates/local/{template}`]: write('templates.delete', ({ sends }, { ids }) => {
      const template = found(sends.local, ids.template);
      sends.local = sends.local.filter((one) => one !== template);
    }),
    [`POST ${BASE}/templates/official/create`]: write('templates.submit', (audience, call) => {
      const account = accountOfNumber(call, asText(call.body.phone_number_id));
      if (failing.delete(account)) throw new Refusal(502, 'WhatsApp did not answer');
      return submit(audience, call.body, account);
    }),
    [`POST ${BASE}/templates/official/edit`]: write('templates.submit', (audience, { body }) =>
      resubmit(audience, body),
    ),
    [`POST ${BASE}/templates/official/delete`]: write('templates.delete', (audience, call) =>
      removeOfficial(
        audience,
        asText(call.body.name),
        accountOfNumber(call, asText(call.body.phone_number_id)),
      ),
    ),

    [`POST ${BASE}/email/preview`]: read((_, call) => preview(call)),
    [`POST ${BASE}/email/test`]: write('email.test', (audience, call) => {
      const { email } = accounts.accountOf(call);
      return sendTest(audience, call, email, (text) => outbox.send(email, text));
    }),
    [`GET ${BASE}/email/templates`]: read(({ sends }) => ({ templates: sends.designs })),
    [`POST ${BASE}/email/templates`]: write('email.design', saveDesign),
    [`DELETE ${BASE}/email/templates/{design}`]: write('email.design', ({ sends }, { ids }) => {
      const design = found(sends.designs, ids.design);
      sends.designs = sends.designs.filter((one) => one !== design);
    }),
    [`GET ${BASE}/email/policy`]: read(({ sends }) => ({
      policy: { ...sends.policy, topics: sends.topics },
    })),
    [`PUT ${BASE}/email/policy`]: write('email.policy', ({ sends }, { body }) => {
      const { topics, ...policy } = body;
      for (const limit of [policy.daily_limit, policy.weekly_limit])
        if (!Number.isInteger(limit) || Number(limit) < 0 || Number(limit) > 1000)
          throw new Refusal(422, 'A limit is a whole number from 0 to 1000');
      if ((topics as { name: string }[]).some(({ name }) => !name.trim()))
        throw new Refusal(422, 'Every topic needs a name');
      Object.assign(sends, { policy, topics });
      return { policy: body };
    }),
    [`POST ${BASE}/email/confirmation`]: write('email.confirmation', (audience, { body }) => {
      const { email } = contactWith(audience, asText(body.contact_id));
      outbox.send(email, 'Please confirm your subscription');
      return { status: 'queued' };
    }),
    [`GET ${BASE}/email/senders`]: read(senders),
    [`POST ${BASE}/email/domain/use`]: write('email.domain', ({ sends }, call) => {
      const sender = sends.mailSenders.find(({ app_id }) => app_id === call.body.app_id);
      if (!sender) throw new Refusal(404, 'Sender not found');
      const { id } = accounts.accountOf(call);
      const { onboarding, sending_enabled } =
        sender.scope === 'account' ? mail.ofAccount(id) : mail.senderWith(sender.app_id);
      if (!sending_enabled) throw new Refusal(409, 'Verify the domain first, then turn sending on.');
      const sender_email = asText(Object(onboarding?.profile).sender_email);
      Object.assign(sender, { ready: true, configured: true, provider: 'ses', sender_email });
    }),
    [`GET ${BASE}/email/gmail/connections`]: read(({ sends }) => ({
      connections: sends.gmail,
      platform_daily_limit: 400,
    })),
    [`POST ${BASE}/email/gmail/connect`]: write('email.gmail', (audience, call) =>
      connectGmail(audience, errands, accounts.accountOf(call).email),
    ),
    [`POST ${BASE}/email/gmail/sender`]: write('email.gmail', activateGmail),
    [`GET ${BASE}/sms/connections`]: read(({ sends }) => ({
      connections: sends.sms.map(({ numbers: _, ...one }) => one),
    })),
    [`GET ${BASE}/sms/senders`]: read(smsNumbers),
  };
  return { routes, outbox, failNextSubmission: (account: string) => void failing.add(account) };
}
