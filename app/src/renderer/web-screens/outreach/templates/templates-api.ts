// The templates section's requests to the platform. Those that message editors need too, such as saving a draft, are in
// `messages/requests.ts`.
import { route, type Route } from '../../../../shared/platform-path.ts';
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import { readTemplate } from '../../messages/templates.ts';
import type { WhatsAppNumber } from '../../messages/whatsapp-accounts.ts';
import type { Requester } from '../requests.ts';
import type { TemplateLists } from './template-items.ts';

const templatesOf = (sender?: WhatsAppNumber) =>
  route`/api/audience/templates?phone_number_id=${sender?.id}&waba_id=${sender?.account || undefined}`;

/** Where one template can be read (see `RecordAddress`): the route of its list, then "#" and the template's id. */
export const templateAt = (id: string, sender?: WhatsAppNumber): Route =>
  `${templatesOf(sender)}#${encodeURIComponent(id)}` as Route;

export function templatesApi(request: Requester) {
  return {
    /** The templates of the sender's WhatsApp account, the owner's drafts, and email templates. */
    async lists(sender?: WhatsAppNumber): Promise<TemplateLists> {
      const answer = asRecord(await request(templatesOf(sender)));
      const read = (key: string) => asList(answer[key]).map(readTemplate);
      return {
        official: read('official_whatsapp_templates'),
        local: read('whatsapp_templates'),
        email: read('email_templates'),
      };
    },
    async resubmit(body: object) {
      const answer = await request(route`/api/audience/templates/official/edit`, { method: 'POST', body });
      return asText(asRecord(asRecord(answer).template).id);
    },
    /** Removes the template in all its languages. */
    removeOfficial: (phone_number_id: string, name: string) =>
      request(route`/api/audience/templates/official/delete`, {
        method: 'POST',
        body: { phone_number_id, name },
      }),
    removeLocal: (id: string) => request(route`/api/audience/templates/local/${id}`, { method: 'DELETE' }),
  };
}
