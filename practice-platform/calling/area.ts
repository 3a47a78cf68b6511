// Calling campaigns of each account: the lists of people to call, the consent they need, the calls and their results.
import { randomUUID } from 'node:crypto';
import Papa from 'papaparse';
import type { Ground } from '../ground.ts';
import { openPhone } from '../phone/store.ts';
import { openVoiceStore } from '../phone-agents/store.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, limitOf, timeNow, type Call, type Reply, type Routes } from '../server/routes.ts';
import {
  attestationOf,
  checkConfig,
  checkConsent,
  estimateFor,
  purposeOf,
  refuse,
  STATEMENT_VERSION,
} from './checks.ts';
import { readList, type ListedPerson } from './contact-lists.ts';
import { ENDINGS, LINES, openDialler } from './dialler.ts';
import { readPhone } from './phone-numbers.ts';
import { noCalling, readyCalling } from './ready-data.ts';
import { callNobodyElse, forbid, isMarketing, type Calling, type Campaign, type Contact } from './records.ts';
import { beginRehearsal } from './rehearsals.ts';
import { sampleLists } from './sample-lists.ts';
import { countsOf, statsOf } from './stats.ts';

const BASE = '/api/voice-campaigns';
const SAMPLES = '/practice/call-lists';
const FIRST_OWNER = 'owner-dana';
const SHOWN_ROWS = 20;

export function open({ accounts: { accountOf }, shared }: Ground) {
  const phone = shared(openPhone);
  const { workOf: agentsOf } = shared(openVoiceStore);
  const accounts = new Map<string, Calling>();
  let rulesApply = true;

  function callingOf(owner: string): Calling {
    const calling = accounts.get(owner) ?? (owner === FIRST_OWNER ? readyCalling(owner) : noCalling());
    accounts.set(owner, calling);
    return calling;
  }
  const dialler = openDialler(phone, callingOf);
  const linesOf = (owner: string) =>
    phone
      .numbersOf(owner)
      .filter(({ status }) => status === 'active')
      .map(({ phone_number }) => phone_number);

  const answer =
    (work: (calling: Calling, call: Call, owner: string) => unknown) =>
    (call: Call): Reply => {
      const { id } = accountOf(call);
      return { body: work(callingOf(id), call, id) ?? { ok: true } };
    };
  const ofCampaign = (work: (campaign: Campaign, call: Call, calling: Calling) => unknown) =>
    answer((calling, call) => {
      const campaign = calling.campaigns.find(({ id }) => id === call.ids.campaign);
      if (!campaign) throw refuse(404, 'not_found');
      return work(campaign, call, calling);
    });

  function setStatus(campaign: Campaign, status: string) {
    const isOver = campaign.status === 'stopped';
    if (isOver || !['running', 'paused', 'stopped'].includes(status)) throw refuse(409, 'invalid_status');
    if (status !== 'running') {
      Object.assign(campaign, { status, reason: 'owner' });
      if (status === 'stopped') callNobodyElse(campaign.contacts);
      return;
    }
    if (!phone.isOpen()) throw refuse(403, 'phone_disabled');
    if (rulesApply) {
      checkConsent(campaign);
      if (!attestationOf(campaign, true).valid) throw refuse(409, 'attestation_required');
    }
    if (campaign.status !== 'running') dialler.start(campaign);
  }

  const routes: Routes = {
    [`GET ${BASE}`]: answer(({ campaigns }) => ({ campaigns: campaigns.map(recordOf) })),
    [`POST ${BASE}`]: answer(({ campaigns }, { body }, owner) => {
      const campaign: Campaign = {
        ...{ id: `campaign-${randomUUID().slice(0, 8)}`, owner, version: 1 },
        config: checkConfig(body.config, linesOf(owner), rulesApply),
        ...{ status: 'draft', reason: '', contacts: [], listVersion: 0, rehearsals: [] },
      };
      campaigns.unshift(campaign);
      return recordOf(campaign);
    }),
    [`GET ${BASE}/options`]: answer((_, __, owner) => ({
      flows: agentsOf(owner)
        .profiles.filter((profile) => profile.published_id)
        .map(({ id, draft }) => ({ id, name: draft.name })),
      numbers: linesOf(owner),
      capacity: { lines: LINES, calls_per_second: 2 },
      speech_voices: [
        { voice: 'noa-warm', label: 'נועה · Noa, warm', provider: 'practice', model: 'speech-2', pace: 1.05 },
        { voice: 'daniel-calm', label: 'דניאל · Daniel, calm', provider: 'practice', model: 'speech-2' },
        { voice: 'maya-bright', label: 'מאיה · Maya, bright', provider: 'practice', model: 'speech-2' },
      ],
      voices: ['Clear', 'Deep', 'Soft'],
      engine: { model: 'practice-voice-1' },
      calls_enabled: phone.isOpen(),
      safety: {
        applies: rulesApply,
        marketing_to_israeli_numbers: false,
        new_account: owner !== FIRST_OWNER,
        max_contacts_per_campaign: 200,
        dials_per_day: owner === FIRST_OWNER ? 5000 : 300,
        recipient_hours: { start: '09:00', end: '20:00' },
      },
    })),
    [`POST ${BASE}/estimate`]: answer((_, { body, query }) =>
      estimateFor(body.config as Campaign['config'], Number(query.get('contacts')) || 1),
    ),

    [`GET ${BASE}/dnc`]: answer(({ doNotCall }) => ({ numbers: doNotCall })),
    [`POST ${BASE}/dnc`]: answer((calling, { body }) => {
      const number = readPhone(asText(body.phone));
      if ('reason' in number)
        throw refuse(
          422,
          'invalid_phone',
          'That isn’t a phone number. Enter it with its country code, such as +1.',
          'זה לא מספר טלפון. יש להזין אותו עם קידומת המדינה, למשל ‎+972.',
        );
      forbid(calling, number.phone, 'owner', timeNow());
    }),
    [`DELETE ${BASE}/dnc/{phone}`]: answer((calling, { ids }) => {
      const left = calling.doNotCall.filter((one) => one.phone !== ids.phone);
      if (left.length === calling.doNotCall.length) throw refuse(404, 'not_found');
      calling.doNotCall = left;
    }),

    [`GET ${BASE}/{campaign}`]: ofCampaign(recordOf),
    [`PUT ${BASE}/{campaign}`]: ofCampaign((campaign, { body }) => {
      if (body.version !== campaign.version) throw refuse(409, 'version_conflict');
      if (['running', 'stopped'].includes(campaign.status)) throw refuse(409, 'invalid_status');
      campaign.config = checkConfig(body.config, linesOf(campaign.owner), rulesApply);
      campaign.version++;
      return recordOf(campaign);
    }),
    [`POST ${BASE}/{campaign}/status`]: ofCampaign((campaign, { body }) => {
      setStatus(campaign, asText(body.status));
      return recordOf(campaign);
    }),
    [`GET ${BASE}/{campaign}/contacts`]: ofCampaign(({ contacts }, call) => {
      const [status, words] = [call.query.get('status'), (call.query.get('q') ?? '').toLowerCase()];
      const found = contacts.filter(
        (one) =>
          (!status || one.status === status) && `${one.name} ${one.phone}`.toLowerCase().includes(words),
      );
      const latest = found.sort((one, other) => other.updated - one.updated).slice(0, limitOf(call, 100));
      return { contacts: latest.map((one) => ({ ...one, outcome_detail: { summary: one.summary } })) };
    }),
    [`POST ${BASE}/{campaign}/contacts`]: ofCampaign((campaign, { body }, { doNotCall }) => {
      const { people, invalid } = readList(body);
      if (body.preview) return { valid: people.length, invalid, preview: people.slice(0, SHOWN_ROWS) };
      if (rulesApply && isMarketing(campaign.config) && !body.consent_source)
        throw refuse(422, 'consent_source_required');
      if (campaign.status === 'stopped') throw refuse(409, 'invalid_status');
      const forbidden = new Set(doNotCall.map((one) => one.phone));
      const allowed = people.filter((one) => !forbidden.has(one.phone));
      const added = addPeople(campaign, allowed);
      return {
        added,
        duplicates: allowed.length - added,
        do_not_call: people.length - allowed.length,
        invalid_count: invalid.length,
      };
    }),
    [`GET ${BASE}/{campaign}/attestation`]: ofCampaign((campaign) => attestationOf(campaign, rulesApply)),
    [`POST ${BASE}/{campaign}/attestation`]: ofCampaign((campaign, { body }) => {
      if (body.purpose !== purposeOf(campaign.config)) throw refuse(409, 'attestation_purpose_mismatch');
      if (body.confirmed !== true || body.text_version !== STATEMENT_VERSION)
        throw refuse(409, 'attestation_required');
      checkConsent(campaign);
      const { contacts, listVersion } = campaign;
      campaign.attestation = {
        ...{ created_at: timeNow(), contacts: contacts.length },
        ...{ purpose: purposeOf(campaign.config), listVersion },
      };
      return attestationOf(campaign, rulesApply);
    }),

    [`GET ${BASE}/{campaign}/stats`]: ofCampaign((campaign) => ({
      campaign: stateOf(campaign),
      ...statsOf(campaign),
      active_calls: dialler.activeCallsOf(campaign),
    })),
    [`GET ${BASE}/{campaign}/rehearsals`]: ofCampaign(({ rehearsals }) => ({ calls: rehearsals })),
    [`POST ${BASE}/{campaign}/rehearsal`]: ofCampaign((campaign) => {
      if (!phone.isOpen()) throw refuse(403, 'phone_disabled');
      return { to: beginRehearsal(campaign) };
    }),
    [`GET ${BASE}/{campaign}/export`]: ofCampaign((campaign) => resultsOf(campaign)),
    [`GET ${SAMPLES}/{name}`]: ({ ids }) => {
      const list = sampleLists()[ids.name ?? ''];
      if (!list) return { status: 404 };
      return { headers: { 'content-disposition': 'attachment' }, body: list };
    },
  };

  const controls = {
    /** Sets whether the platform enforces its rules on consent, call-back numbers and limits. */
    keepRules: (apply: boolean) => void (rulesApply = apply),
    keepHours: dialler.keepHours,
  };

  const section = () => html`
    <h2>Calling campaigns</h2>
    <p>
      A call ends by the number’s last digit:
      ${ENDINGS.map(({ outcome }, digit) => `${digit} ${typeof outcome === 'string' ? outcome : `outcome ${outcome + 1}`}`).join(', ')}.
    </p>
    <p>
      Lists to try:
      ${Object.keys(sampleLists()).map((name) => html`<a href="${`${SAMPLES}/${name}`}">${name}</a> `)}
    </p>
    <form method="post" action="/control/calling">
      <label
        ><input name="rules" type="checkbox" ${rulesApply ? 'checked' : ''} /> Calling safety rules</label
      >
      <label
        ><input name="hours" type="checkbox" ${dialler.hoursAreKept() ? 'checked' : ''} /> Calling hours
        count</label
      >
      <button>Save</button>
      <button name="spend" value="yes">Spend the balance</button>
    </form>
  `;

  return {
    routes: {
      ...routes,
      'POST /control/calling': onPress(({ rules, hours, spend }) => {
        const balance = phone.balanceOf(FIRST_OWNER);
        if (spend) return phone.hold(FIRST_OWNER, balance, 'call-practice')?.settle(balance);
        controls.keepRules(!!rules);
        controls.keepHours(!!hours);
      }),
    },
    controls,
    section,
    end: dialler.end,
  } satisfies Area;
}

const stateOf = ({ status, reason }: Campaign) => ({
  status,
  status_reason: reason,
  status_message:
    reason === 'no_balance' ? { he: 'אין מספיק יתרה לשיחות', en: 'Not enough call balance' } : null,
});

const recordOf = (campaign: Campaign) => ({
  id: campaign.id,
  name: campaign.config.name,
  version: campaign.version,
  config: campaign.config,
  counters: countsOf(campaign),
  ...stateOf(campaign),
});

/** Adds people to a campaign and returns how many are new. Updates the consent of people who are still to be called. */
function addPeople(campaign: Campaign, people: ListedPerson[]): number {
  const known = new Map(campaign.contacts.map((one) => [one.phone, one]));
  const before = known.size;
  let hasChanged = false;
  for (const person of people) {
    const { phone, consent, consent_source } = person;
    const contact = known.get(phone) ?? newContact(person);
    if (!known.has(phone)) campaign.contacts.push(contact);
    const isLeft = contact.status === 'pending';
    const isNews = isLeft && !!consent_source && contact.consent_source !== consent_source;
    hasChanged ||= isNews || !known.has(phone);
    known.set(phone, contact);
    if (isNews) Object.assign(contact, { consent, consent_source });
    // marketing calls need consent: people without it are skipped, so that they don't hold up the others
    if (isLeft && isMarketing(campaign.config) && !consent)
      Object.assign(contact, { status: 'skipped', outcome: 'no_consent' });
  }
  if (hasChanged) campaign.listVersion++;
  return known.size - before;
}

const newContact = (person: ListedPerson): Contact => ({
  id: `contact-${randomUUID().slice(0, 12)}`,
  ...person,
  ...{ status: 'pending', attempts: 0, outcome: '', summary: '', variant: '' },
  ...{ wasAnswered: false, cents: 0, due: 0, updated: Date.now() },
});

function resultsOf({ contacts }: Campaign): string {
  const rows = contacts.map(({ name, phone, status, attempts, outcome, summary, variant, cents }) => ({
    ...{ name, phone, status, attempts, outcome, summary, variant },
    cost_usd: (cents / 100).toFixed(2),
  }));
  return `\ufeff${Papa.unparse(rows, { escapeFormulae: true })}`;
}
