import { expect, test } from 'vitest';
import { speechOf } from '../runtime/speech.ts';
import { defaultSender, readEmailSenders, visibleSenders } from './email-senders.ts';
import {
  approvedOfficialTemplates,
  languageDisplayName,
  readTemplate,
  templateDisplayName,
} from './templates.ts';
import {
  componentsSignature,
  draftComponents,
  draftSubmissionBody,
  readWhatsAppDraft,
  templateToDraft,
} from './whatsapp-draft.ts';
import { fillMarks, renderWhatsAppFormatting, safePreviewUrl } from './whatsapp-formatting.ts';

const speech = speechOf('en');
const generated = `campaign_${'0a'.repeat(16)}`;

test('only approved templates are offered, and of two with the same name and language the later one', () => {
  const all = [
    { id: '1', name: 'a', language: 'en', status: 'APPROVED' },
    { id: '2', name: 'a', language: 'he', status: 'PENDING' },
    { id: '3', name: 'b', language: 'en', status: 'APPROVED' },
    { id: '4', name: 'a', language: 'en', status: 'APPROVED' },
  ].map(readTemplate);
  expect(approvedOfficialTemplates(all).map(({ id }) => id)).toEqual(['4', '3']);
});

test('a template with a generated name shows the beginning of its text, and a language code shows its name', () => {
  const named = (value: object) => templateDisplayName(readTemplate(value), speech);
  expect(named({ name: 'weekly_news' })).toBe('weekly news');
  expect(named({ name: generated, components: [{ type: 'body', text: ' Fresh\n\nbread ' }] })).toBe(
    'Fresh bread',
  );
  expect(named({ name: generated, body_text: 'x'.repeat(90) })).toBe(`${'x'.repeat(70)}…`);
  expect(named({ name: generated })).toBe('Campaign message');
  expect(named({ name: generated.toUpperCase() })).toMatch(/^CAMPAIGN 0A/);
  expect([languageDisplayName('pt_BR'), languageDisplayName('qzz'), languageDisplayName('')]).toEqual([
    'Brazilian Portuguese',
    'qzz',
    '—',
  ]);
});

test('a copied template keeps the parts that can’t be edited, and its header unless the format changes', () => {
  const template = readTemplate({
    name: 'cakes',
    language: 'he',
    components: [
      { type: 'HEADER', format: 'IMAGE', example: { header_handle: ['h'] } },
      { type: 'BODY', text: 'Hi {{1}}', example: { body_text: [['Noa']] } },
      { type: 'BUTTONS', buttons: [{ type: 'FLOW', text: 'Order', flow_id: '7' }] },
      { type: 'CAROUSEL', cards: [{ components: [] }] },
    ],
  });
  const draft = templateToDraft(template);
  expect(draft.name).toMatch(/^campaign_[0-9a-f]{32}$/);
  expect(draftComponents(draft).components).toEqual(template.components);
  expect(draftSubmissionBody(draft)).toHaveProperty('components');
  const changed = draftComponents({ ...draft, header_format: 'TEXT', header_text: 'New', buttons: [] });
  expect(changed.components).toEqual([
    { type: 'HEADER', format: 'TEXT', text: 'New' },
    template.components[1],
    template.components[3],
  ]);
  const other = draftComponents({ ...draft, buttons: [{ type: 'FLOW', text: 'Order', flow_id: '8' }] });
  expect(componentsSignature(other.components)).not.toBe(componentsSignature(template.components));
  expect(['text', 5, []].map((value) => readWhatsAppDraft(value))).toEqual([undefined, undefined, undefined]);
});

test('WhatsApp’s marks for bold, italic and struck text are applied, and only safe addresses are loaded', () => {
  expect(renderWhatsAppFormatting('a *b* _c *d*_ ~e~ *f\ng*')).toEqual([
    { text: 'a ' },
    { text: 'b', look: 'strong' },
    { text: ' ' },
    { text: 'c *d*', look: 'em' },
    { text: ' ' },
    { text: 'e', look: 's' },
    { text: ' *f\ng*' },
  ]);
  expect(fillMarks('{{1}} {{2}} {{3}}', ['value1', ''])).toBe('value1 {{2}} {{3}}');
  const refused = [
    '//a.example',
    '/\\a.example',
    'javascript:1',
    'https://a.example/a b',
    'data:image/png;base64,',
  ];
  expect(refused.map(safePreviewUrl).join('')).toBe('');
  expect([' https://a.example/x ', '/api/a'].map(safePreviewUrl)).toEqual(['https://a.example/x', '/api/a']);
});

test('the default sender is the account’s own if ready, else the only ready one; others that aren’t ready are listed only while chosen', () => {
  const sender = (app_id: string, more: object = {}) => ({ app_id, scope: 'app', ...more });
  const read = (...senders: object[]) => readEmailSenders({ senders }).senders;
  const account = sender('own', { scope: 'account' });
  const ready = { ready: true };
  expect(defaultSender(read(account, sender('a', ready)))?.app_id).toBe('a');
  expect(defaultSender(read({ ...account, ...ready }, sender('a', ready)))?.app_id).toBe('own');
  expect(defaultSender(read(sender('a', ready), sender('b', ready)))).toBeUndefined();
  const all = read(account, sender('a'), sender('b'));
  expect(visibleSenders(all, 'b').map(({ app_id }) => app_id)).toEqual(['own', 'b']);
});
