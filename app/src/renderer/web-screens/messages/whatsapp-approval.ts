// A new WhatsApp message is approved by each business account on its own: where it can still be submitted, what became of
// it there, and when it may be used.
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
/** The chosen numbers of each account. */
type Accounts = [account: string, numbers: WhatsAppNumber[]][];

/** WhatsApp has judged it, or is about to. */
const SETTLED = ['PENDING', 'APPROVED', 'REJECTED', 'PAUSED', 'DISABLED'];
const NOT_FOUND: TemplateAccountStatus = { status: 'NOT_FOUND', reason: '' };

export const statusIn = ({ accounts }: WhatsAppMessageDraft, account: string) =>
  accounts[account] ?? NOT_FOUND;

export const maySubmit = (draft: WhatsAppMessageDraft, accounts: Accounts) =>
  !!draft.body_text.trim() && accounts.some(([id]) => !SETTLED.includes(statusIn(draft, id).status));

export const isApprovedEverywhere = (draft: WhatsAppMessageDraft, accounts: Accounts) =>
  !!accounts.length && accounts.every(([id]) => statusIn(draft, id).status === 'APPROVED');

/** Templates belong to the account, so its first number stands for all. */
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

/** Where the message is already, it isn't created again: an answer may have been lost. `components` are as checked. */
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

/** As the accounts have it now, and the first one's template. */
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

/** What its host sends from then on. */
export const chosenMessage = ({ name, language, header_url = '' }: WhatsAppMessageDraft): MessageForm => ({
  ...{ message_source: 'existing', template_name: name, template_language: language },
  ...{ template_params: [], header_media_url: header_url },
});

/** WhatsApp judges a message once: a change needs another name. */
export function newVersion(draft: WhatsAppMessageDraft): WhatsAppMessageDraft {
  const { expected_components: _, local_id: __, ...kept } = draft;
  return { ...kept, name: newTemplateName(), attempted: false, accounts: {} };
}
