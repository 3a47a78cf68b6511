// The message editors' calls to the platform. The form around an editor passes `messageApi(request)` to it.
import { route, type Route } from '../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText, texts } from '../../screens/host/index.ts';
import { domainPurchases } from './domain/purchases.ts';
import { domainSetup } from './domain/setup.ts';
import { readEmailSenders, readGmailConnection, type GmailSetup } from './email-senders.ts';
import type { EmailOptions, MessageForm } from './message-form.ts';
import type { Request } from './request.ts';
import { readTemplate, readValidation, type MessageTemplate } from './templates.ts';
import { whatsAppAccounts } from './whatsapp-accounts.ts';

export type { Request };
export type MessageApi = ReturnType<typeof messageApi>;

export interface EmailDesign {
  id: string;
  name: string;
  revision: unknown;
  /** The fields of the message that was saved as a design. */
  content: Pick<MessageForm, 'subject' | 'body_html' | 'body_text' | 'email_options'>;
}

function readDesign(value: unknown): EmailDesign {
  const { id, name, revision, content } = asRecord(value);
  const { email_options } = asRecord(content);
  return {
    id: asText(id),
    name: asText(name),
    revision,
    content: {
      ...texts(content, 'subject', 'body_html', 'body_text'),
      email_options: asRecord(email_options) as EmailOptions,
    },
  };
}

const readNamed = (value: unknown) => texts(value, 'id', 'name');

export function messageApi(request: Request) {
  const post = (path: Route, body: object = {}) => request(path, { method: 'POST', body });
  const set = (path: Route, body: object) => request(path, { method: 'SET', body });
  const ask = (path: Route, body: object = {}) => request(path, { method: 'ASK', body });

  return {
    accounts: whatsAppAccounts(request),
    purchases: domainPurchases(request),
    /** The calls to the platform that set up the sender's own domain. */
    domainOf: (app: string) => domainSetup(request, app),

    /** All templates of the WhatsApp account to which this phone number belongs, approved or not. */
    async officialTemplates(number: string): Promise<MessageTemplate[]> {
      const answer = asRecord(await request(route`/api/audience/templates?phone_number_id=${number}`));
      if (answer.official_error) throw new Error('The account’s templates were not read');
      return asList(answer.official_whatsapp_templates).map(readTemplate);
    },
    async checkTemplate(body: object) {
      const answer = asRecord(await ask(route`/api/audience/templates/preview`, body));
      const { validation, components, payload } = asRecord(answer.template);
      return {
        ...readValidation(validation ?? answer),
        components: readTemplate({ components }).components,
        /** Name, language and category in the form that WhatsApp accepts. */
        name: asText(asRecord(payload).name),
        language: asText(asRecord(payload).language),
        category: asText(asRecord(payload).category),
      };
    },
    /** Returns the template's id and its status in the account. */
    async submitTemplate(body: object & { phone_number_id: string }) {
      const answer = await post(route`/api/audience/templates/official/create`, body);
      const { result, template } = asRecord(answer);
      const { approval_status, id } = asRecord(template);
      return {
        id: asText(id),
        status: asText(asRecord(result).status) || asText(approval_status) || 'PENDING',
      };
    },
    /** Returns the id under which the draft is stored in the owner's message library on the platform. */
    async saveTemplateDraft(body: object, id?: string) {
      const answer = id
        ? await request(route`/api/audience/templates/local/${id}`, { method: 'PUT', body })
        : await post(route`/api/audience/templates/local`, body);
      return asText(asRecord(asRecord(answer).template).id);
    },

    smsConnections: async () =>
      asList(asRecord(await request(route`/api/audience/sms/connections`)).connections).map((one) => ({
        id: asText(asRecord(one).id),
        label: asText(asRecord(one).label),
        status: asText(asRecord(one).status),
      })),
    async smsSenders(connection: string) {
      const answer = asRecord(await request(route`/api/audience/sms/senders?connection_id=${connection}`));
      return {
        senders: asList(answer.senders).map((one) => ({
          from_number: asText(asRecord(one).from_number),
          label: asText(asRecord(one).label),
        })),
        hasMore: answer.has_more === true,
      };
    },

    /** The email as the platform would send it, with sample data. */
    async previewEmail(body: object) {
      const answer = asRecord(await ask(route`/api/audience/email/preview`, body));
      return { html: asText(answer.html), subject: asText(answer.subject) };
    },
    async sendTestEmail(body: object & { request_id: string }) {
      const { status, to } = asRecord(await set(route`/api/audience/email/test`, body));
      return { status: asText(status), to: asText(to) };
    },
    emailDesigns: async () =>
      asList(asRecord(await request(route`/api/audience/email/templates`)).templates).map(readDesign),
    saveEmailDesign: async (body: object) =>
      readDesign(asRecord(await post(route`/api/audience/email/templates`, body)).template),
    removeEmailDesign: (id: string) =>
      request(route`/api/audience/email/templates/${id}`, { method: 'DELETE' }),
    emailTopics: async () =>
      asList(asRecord(asRecord(await request(route`/api/audience/email/policy`)).policy).topics).map(
        readNamed,
      ),

    emailSenders: async () => readEmailSenders(await request(route`/api/audience/email/senders`)),
    async gmailConnections() {
      const answer = asRecord(await request(route`/api/audience/email/gmail/connections`));
      return {
        connections: asList(answer.connections).map(readGmailConnection),
        dailyLimit: asNumber(answer.platform_daily_limit),
      };
    },
    /** Returns the address of the page where Google asks for the owner's consent. */
    connectGmail: async () =>
      asText(asRecord(await ask(route`/api/audience/email/gmail/connect`)).redirect_url),
    activateGmail: (body: GmailSetup & { app_id: string }) =>
      post(route`/api/audience/email/gmail/sender`, body),

    /** The message that one recipient of a campaign was sent, if a copy was kept. */
    async recipientMessage(campaign: string, recipient: string) {
      const answer = await request(
        route`/api/audience/campaigns/${campaign}/recipients/${recipient}/message`,
      );
      const { snapshot } = asRecord(answer);
      if (!snapshot) return undefined;
      const { captured_at, sender, recipient: to, rendered_sections, ...kept } = asRecord(snapshot);
      return {
        capturedAt: asText(captured_at),
        from: asText(asRecord(sender).display_phone) || asText(asRecord(sender).phone_number_id),
        to: asText(asRecord(to).phone),
        sections: asList(rendered_sections).map((one) => asText(asRecord(one).text)),
        details: { template: kept.template, request: kept.request, sha256: kept.sha256 },
      };
    },
  };
}
