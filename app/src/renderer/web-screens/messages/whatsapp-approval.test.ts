import { expect, test } from 'vitest';
import { readTemplate, type MessageTemplate } from './templates.ts';
import { groupNumbersByAccount, readWhatsAppNumber } from './whatsapp-accounts.ts';
import {
  checkEverywhere,
  chosenMessage,
  isApprovedEverywhere,
  maySubmit,
  newVersion,
  submitEverywhere,
} from './whatsapp-approval.ts';
import { blankWhatsAppDraft, draftComponents, type WhatsAppMessageDraft } from './whatsapp-draft.ts';

const draft = { ...blankWhatsAppDraft(), name: 'cakes', body_text: 'Cakes on Friday' };
const { components } = draftComponents(draft);
const accounts = groupNumbersByAccount(
  ['one', 'two'].map((id) => readWhatsAppNumber({ phone_number_id: `of-${id}`, waba_id: id })),
);

/** A stand-in for WhatsApp with two business accounts. The call that `play.fails` names gets no answer. */
function whatsApp(held: Record<string, object> = {}) {
  const templates = new Map<string, MessageTemplate>(
    Object.entries(held).map(([number, one]) => [
      number,
      readTemplate({ name: 'cakes', language: 'en_US', components, ...one }),
    ]),
  );
  const play = { fails: '', submitted: [] as string[] };
  const api = {
    async officialTemplates(number: string) {
      if (play.fails === `read ${number}`) throw new Error('No answer came');
      const template = templates.get(number);
      return template ? [template] : [];
    },
    async submitTemplate({ phone_number_id: number }: { phone_number_id: string }) {
      play.submitted.push(number);
      templates.set(
        number,
        readTemplate({ name: 'cakes', language: 'en_US', components, status: 'PENDING' }),
      );
      if (play.fails === `submit ${number}`) throw new Error('No answer came');
      return { id: 't', status: 'PENDING' };
    },
  };
  return { api, play };
}
const statuses = ({ accounts: all }: WhatsAppMessageDraft) => accounts.map(([id]) => all[id]?.status);

test('if one account’s answer is lost, the other is submitted all the same, and the next try submits nowhere twice', async () => {
  const { api, play } = whatsApp();
  play.fails = 'submit of-one';
  const once = await submitEverywhere(api, draft, accounts, components);
  expect([statuses(once), maySubmit(once, accounts)]).toEqual([['SUBMISSION_ERROR', 'PENDING'], true]);
  const twice = await submitEverywhere(api, once, accounts, components);
  expect([statuses(twice), maySubmit(twice, accounts)]).toEqual([['PENDING', 'PENDING'], false]);
  expect(play.submitted).toEqual(['of-one', 'of-two']);
});

test.each<[string, Record<string, string>, fails: string, told: string[], isUsable: boolean]>([
  ['approved by both', { one: 'APPROVED', two: 'APPROVED' }, '', ['APPROVED', 'APPROVED'], true],
  ['approved by one', { one: 'APPROVED', two: 'PENDING' }, '', ['APPROVED', 'PENDING'], false],
  ['known to one', { one: 'APPROVED' }, '', ['APPROVED', 'NOT_FOUND'], false],
  ['unread in one', { one: 'APPROVED' }, 'read of-two', ['APPROVED', 'LOOKUP_ERROR'], false],
])('a message that is %s: may it be used?', async (_, held, fails, told, isUsable) => {
  const { api, play } = whatsApp(
    Object.fromEntries(Object.entries(held).map(([id, status]) => [`of-${id}`, { status }])),
  );
  play.fails = fails;
  const { checked } = await checkEverywhere(api, { ...draft, expected_components: components }, accounts);
  expect([statuses(checked), isApprovedEverywhere(checked, accounts)]).toEqual([told, isUsable]);
});

test('a template with the same name but other content isn’t this message, and a new version gets a new name', async () => {
  const { api, play } = whatsApp({ 'of-one': { status: 'APPROVED', components: [] } });
  const sent = await submitEverywhere(api, { ...draft, local_id: 'l' }, accounts, components);
  expect([statuses(sent), play.submitted]).toEqual([['CHANGED', 'PENDING'], ['of-two']]);
  const next = newVersion(sent);
  expect(next).toMatchObject({ body_text: draft.body_text, attempted: false, accounts: {} });
  expect(next.name).not.toBe(draft.name);
  for (const key of ['local_id', 'expected_components']) expect(next).not.toHaveProperty(key);
  expect(chosenMessage(sent)).toMatchObject({ message_source: 'existing', template_name: 'cakes' });
  expect([isApprovedEverywhere(sent, []), maySubmit({ ...draft, body_text: ' ' }, accounts)]).toEqual([
    false,
    false,
  ]);
});
