// The approval of a new WhatsApp message, which each business account needs on its own: where the message can still be
// submitted, its status there, and when it may be used.
import type { MessageForm } from './message-form.ts';
import type { MessageApi } from './requests.ts';
import type { MessageTemplate, TemplateComponent } from './templates.ts';
import type { WhatsAppNumber } from './whatsapp-accounts.ts';
import {
  componentsSignature,
  draftSubmissionBody,
  newTemplateName,
  type TemplateAccountStatus,
  type WhatsAppMessageDraft,
} from './whatsapp-draft.ts';

type Api = Pick<MessageApi, 'officialTemplates' | 'submitTemplate'>;
/** Each business account, with those of its phone numbers that the owner has chosen. */
type Accounts = [account: string, numbers: WhatsAppNumber[]][];

/** With these statuses WhatsApp already has the message, so it isn't submitted again. */
const SETTLED = ['PENDING', 'APPROVED', 'REJECTED', 'PAUSED', 'DISABLED'];
const NOT_FOUND: TemplateAccountStatus = { status: 'NOT_FOUND', reason: '' };

export const statusIn = ({ accounts }: WhatsAppMessageDraft, account: string) =>
  accounts[account] ?? NOT_FOUND;

export const maySubmit = (draft: WhatsAppMessageDraft, accounts: Accounts) =>
  !!draft.body_text.trim() && accounts.some(([id]) => !SETTLED.includes(statusIn(draft, id).status));

export const isApprovedEverywhere = (draft: WhatsAppMessageDraft, accounts: Accounts) =>
  !!accounts.length && accounts.every(([id]) => statusIn(draft, id).status === 'APPROVED');

/** Looks for the message in one account. Any of the account's numbers will do, since all have the same templates. */
async function lookUp(
  api: Api,
  { name, language }: WhatsAppMessageDraft,
  [first]: WhatsAppNumber[],
  reference?: TemplateComponent[],
) {
  const all = await api.officialTemplates(first!.id);
  const template = all.find((one) => one.name === name && one.language === language);
  if (!template) return { state: NOT_FOUND };
  const isOther = reference && componentsSignature(template.components) !== componentsSignature(reference);
  const state = { status: isOther ? 'CHANGED' : template.status, reason: template.rejected_reason };
  return { template, state };
}

/**
 * Submits the message in each account that doesn't have it yet. Each account is searched first, because an earlier
 * answer may have been lost. `components` are the parts of the message, as they were checked.
 */
export async function submitEverywhere(
  api: Api,
  draft: WhatsAppMessageDraft,
  accounts: Accounts,
  components: TemplateComponent[],
): Promise<WhatsAppMessageDraft> {
  const states = { ...draft.accounts };
  for (const [account, numbers] of accounts) {
    try {
      const { template, state } = await lookUp(api, draft, numbers, components);
      if (template) states[account] = state;
      else {
        const body = { ...draftSubmissionBody(draft), phone_number_id: numbers[0]!.id };
        states[account] = { status: (await api.submitTemplate(body)).status, reason: '' };
      }
    } catch {
      states[account] = { status: 'SUBMISSION_ERROR', reason: '' };
    }
  }
  return { ...draft, attempted: true, expected_components: components, accounts: states };
}

/** Reads the message's status in each account, and the message's template in the first account. */
export async function checkEverywhere(api: Api, draft: WhatsAppMessageDraft, accounts: Accounts) {
  const states = { ...draft.accounts };
  let first: MessageTemplate | undefined;
  for (const [account, numbers] of accounts) {
    try {
      const { template, state } = await lookUp(api, draft, numbers, draft.expected_components);
      states[account] = state;
      if (account === accounts[0]![0]) first = template;
    } catch {
      states[account] = { status: 'LOOKUP_ERROR', reason: '' };
    }
  }
  return { checked: { ...draft, accounts: states }, first };
}

/** The fields of a campaign that sends the approved message. */
export const chosenMessage = ({ name, language, header_url = '' }: WhatsAppMessageDraft): MessageForm => ({
  ...{ message_source: 'existing', template_name: name, template_language: language },
  ...{ template_params: [], header_media_url: header_url },
});

/** WhatsApp approves a message only once under its name, so a new version gets another name. */
export function newVersion(draft: WhatsAppMessageDraft): WhatsAppMessageDraft {
  const { expected_components: _, local_id: __, ...kept } = draft;
  return { ...kept, name: newTemplateName(), attempted: false, accounts: {} };
}
