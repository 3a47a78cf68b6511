import { expect, test } from 'vitest';
import { attestationBlocker, consentSummary } from './consent.ts';

const contact = (status: string, consent_source: string, phone = '+12125550100') => ({
  status,
  consent_source,
  phone,
});

test('only people who are still to be called need a source', () => {
  const summary = consentSummary([
    contact('completed', ''),
    contact('pending', 'list_upload', '+97225550100'),
  ]);
  expect(summary).toEqual({ total: 2, bySource: { none: 1, list_upload: 1 }, missing: 1, israeli: 1 });
});

const agreed = consentSummary([contact('pending', 'form')]);
const israeli = consentSummary([contact('pending', 'form', '+97225550100')]);
const unknown = consentSummary([contact('pending', ''), contact('pending', 'form', '+97225550100')]);
const marketing = { purpose: 'marketing', campaignPurpose: 'marketing' };

test.each([
  ['', {}],
  ['', { purpose: 'service', campaignPurpose: 'informational', summary: unknown }],
  ['attestation_unavailable', { text: ' ', summary: consentSummary([]) }],
  ['attestation_unavailable', { version: '' }],
  ['attestation_purpose_mismatch', { purpose: 'marketing', summary: consentSummary([]) }],
  ['no_contacts_to_call', { summary: consentSummary([]), confirmed: false }],
  ['marketing_consent_source_missing', { ...marketing, summary: unknown }],
  ['il_marketing_needs_keypress_opt_out', { ...marketing, summary: israeli, confirmed: false }],
  ['', { ...marketing, summary: israeli, marketingToIsraeli: true }],
  ['attestation_not_confirmed', { confirmed: false }],
])('starting is stopped by "%s" for %j', (blocker, change) => {
  const ready = { purpose: 'service', campaignPurpose: '', confirmed: true, version: '1', text: 'Yes' };
  expect(attestationBlocker({ ...ready, summary: agreed, ...change })).toBe(blocker);
});
