// The audience, which is all customers an owner can write to: contacts and lists of contacts, WhatsApp conversations,
// consent, and their settings.
import { randomUUID } from 'node:crypto';
import { openWhatsAppNumbers } from '../connections/whatsapp-numbers.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress, page } from '../server/page.ts';
import {
  asText,
  type Call,
  lostAnswer,
  Refusal,
  type Reply,
  type Routes,
  timeAt,
  timeNow,
} from '../server/routes.ts';
import { listAttempts } from './activity.ts';
import { audiencesOf } from './audiences.ts';
import { consentHistory, listPermissions } from './consent.ts';
import { contactRow, matching } from './contact-queries.ts';
import {
  addList,
  addToList,
  contactWith,
  found,
  historyOf,
  importRows,
  joinContact,
  listContacts,
  listRow,
  textsOf,
} from './contact-store.ts';
import { readFile, readText } from './imports.ts';
import { agentSetupRoutes } from './agent-setup.ts';
import { eventConnectionRoutes } from './events/event-connections.ts';
import { marketingDataRoutes } from './marketing-data.ts';
import { journeyRoutes } from './journeys/routes.ts';
import { sentMedia } from './media.ts';
import type { Audience, Message } from './records.ts';
import { activityReport } from './reports.ts';
import { composed } from './sends/campaigns.ts';
import { sendsRoutes } from './sends/routes.ts';
import { templatesOf } from './sends/templates.ts';
import {
  conversationWith,
  hearCustomer,
  listConversations,
  listReplies,
  reply,
  startFlow,
} from './whatsapp.ts';

const BASE = '/api/audience';
const FIRST_OWNER = 'owner-dana';

export function open(ground: Ground) {
  const { accounts, shared } = ground;
  const { accountOf } = accounts;
  const numbers = shared(openWhatsAppNumbers);
  const audiences = audiencesOf(ground);
  const audienceFor = audiences.of;
  let dropsNext = false;

  const read =
    (answer: (audience: Audience, call: Call) => unknown) =>
    async (call: Call): Promise<Reply> => ({ body: await answer(audienceFor(accountOf(call).id), call) });

  /** Makes a route that changes an audience. Logs each request, even if refused, with the id that the app gave it. */
  const write =
    (operation: string, change: (audience: Audience, call: Call) => unknown) =>
    async (call: Call): Promise<Reply> => {
      const audience = audienceFor(accountOf(call).id);
      const started = Date.now();
      const log = (status: string, http_status: number, error_type?: string) =>
        audience.attempts.unshift({
          id: `attempt-${randomUUID()}`,
          started_at: started / 1000,
          operation,
          source: 'http',
          status,
          duration_ms: Date.now() - started,
          http_status,
          error_type,
          client_request_id: call.headers['x-qv-client-request-id']?.toString(),
          references: {},
        });
      try {
        const body = (await change(audience, call)) ?? { ok: true };
        log('succeeded', 200);
        if (!dropsNext) return { body };
        dropsNext = false;
        return lostAnswer;
      } catch (failure) {
        const status = failure instanceof Refusal ? failure.status : 500;
        log('rejected', status, failure instanceof Refusal ? 'refused' : 'internal');
        throw failure;
      }
    };

  const accountOfNumber = (call: Call, number: string) =>
    numbers.numbersOf(accountOf(call).id).find((one) => one.phone_number_id === number)?.waba_id ?? '';
  const sends = sendsRoutes({ ground, read, write, accountOfNumber });

  const routes: Routes = {
    ...sends.routes,
    ...journeyRoutes({ read, write }),
    ...agentSetupRoutes({ write }),
    ...marketingDataRoutes({
      ...{ read, write },
      notify: (call, text) => sends.outbox.send(accountOf(call).email, text),
    }),
    ...eventConnectionRoutes({ read, write, audiences: audiences.all }),
    [`GET ${BASE}/dashboard`]: async (call) => {
      const owner = accountOf(call).id;
      const audience = audienceFor(owner);
      const { settings, contacts, automations, workflows } = audience;
      return {
        body: {
          settings: { ...settings, effective_enabled: settings.is_enabled, env_disabled: false },
          contacts_count: contacts.size,
          campaigns: audience.sends.campaigns
            .slice(0, 20)
            .map(({ id, name, status }) => ({ id, name, status })),
          automations,
          workflows_enabled: true,
          workflows: workflows.map(({ id, name, status }) => ({ id, name, status })),
          senders: numbers.numbersOf(owner),
          reply_agents: audience.replyAgents,
          templates: templatesOf(audience, numbers.numbersOf(owner)[0]?.waba_id ?? ''),
        },
      };
    },
    [`PUT ${BASE}/settings`]: write('settings.change', ({ settings }, { body }) => {
      settings.is_enabled = body.is_enabled === true;
      return { settings: { ...settings, effective_enabled: settings.is_enabled, env_disabled: false } };
    }),
    [`PUT ${BASE}/automations/{automation}`]: write(
      'automations.change',
      ({ automations }, { ids, body }) => {
        found(automations, ids.automation).enabled = body.enabled === true;
      },
    ),
    [`GET ${BASE}/view-preferences`]: read(({ views }) => ({ views })),
    [`PUT ${BASE}/view-preferences/{table}`]: read(({ views }, { ids, body }) => {
      views[ids.table!] = body.columns as string[];
      return { ok: true };
    }),

    [`GET ${BASE}/lists`]: read(({ lists }, { query }) => {
      const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit')) || 1000];
      return { lists: lists.slice(offset, offset + limit).map(listRow) };
    }),
    [`POST ${BASE}/lists`]: write('lists.create', (audience, { body }) => ({
      list: listRow(addList(audience, body)),
    })),
    [`POST ${BASE}/lists/from-filters`]: write('lists.create', (audience, { body }) => ({
      list: listRow(addList(audience, body, matching(audience, body.filters))),
    })),
    [`DELETE ${BASE}/lists/{list}`]: write('lists.archive', (audience, { ids }) => {
      const list = found(audience.lists, ids.list);
      audience.lists = audience.lists.filter((one) => one !== list);
    }),
    [`POST ${BASE}/lists/{list}/import-file`]: write('contacts.import', async (audience, { ids, body }) => {
      if (!(body.file instanceof File)) throw new Refusal(422, 'A file is missing');
      return importRows(audience, found(audience.lists, ids.list), await readFile(body.file), 'file_import');
    }),
    [`POST ${BASE}/lists/{list}/import-text`]: write('contacts.import', (audience, { ids, body }) =>
      importRows(audience, found(audience.lists, ids.list), readText(asText(body.raw_text)), 'manual_import'),
    ),

    [`GET ${BASE}/contacts`]: read(listContacts),
    [`POST ${BASE}/contacts`]: write('contacts.create', (audience, { body }) => {
      const given = textsOf(body, 'full_name', 'email', 'phone');
      if (!given.email && !given.phone) throw new Refusal(422, 'An email or a phone number is required');
      const contact = joinContact(audience, given, 'manual');
      for (const id of Array.isArray(body.list_ids) ? body.list_ids : [])
        addToList(audience, found(audience.lists, asText(id)), contact);
      return { contact: contactRow(audience, contact) };
    }),
    [`GET ${BASE}/contacts/tags`]: read(({ contacts }) => ({
      tags: [...new Set([...contacts.values()].flatMap(({ tags }) => tags))].sort(),
    })),
    [`POST ${BASE}/contacts/preview`]: read((audience, { body }) => {
      const all = matching(audience, body.filters);
      return { count: all.length, sample: all.slice(0, Number(body.limit) || 3) };
    }),
    [`GET ${BASE}/contacts/{contact}`]: read((audience, { ids }) => ({
      contact: contactRow(audience, contactWith(audience, ids.contact)),
    })),
    [`GET ${BASE}/contacts/{contact}/history`]: read((audience, { ids, query }) => {
      const events = historyOf(audience, contactWith(audience, ids.contact).id, query.get('kind') ?? 'all');
      const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit')) || 30];
      return {
        events: events.slice(offset, offset + limit).map(({ at, message: _, ...event }, index) => ({
          id: `event-${offset + index}`,
          ...event,
          occurred_at: timeAt(at),
        })),
        count: events.length,
      };
    }),
    [`GET ${BASE}/contacts/{contact}/export`]: (call) => {
      const audience = audienceFor(accountOf(call).id);
      const contact = contactWith(audience, call.ids.contact);
      return activityReport(contact, historyOf(audience, contact.id, 'all'), call.query.get('format') ?? '');
    },

    [`GET ${BASE}/permissions`]: read((audience, { query }) => listPermissions(audience, query)),
    [`GET ${BASE}/permissions/{contact}/history`]: read((audience, { ids, query }) =>
      consentHistory(audience, contactWith(audience, ids.contact), query),
    ),

    [`GET ${BASE}/whatsapp/conversations`]: read((audience, { query }) => listConversations(audience, query)),
    [`GET ${BASE}/whatsapp/replies`]: read((audience, { query }) => listReplies(audience, query)),
    [`GET ${BASE}/whatsapp/conversation-actions`]: read((audience, { query }) => ({
      can_reply: conversationWith(audience, query.get('key')).openUntil > Date.now(),
    })),
    [`POST ${BASE}/whatsapp/conversation-reply`]: write('whatsapp.reply', (audience, { body }) =>
      reply(audience, body),
    ),
    [`POST ${BASE}/whatsapp/conversation-flow`]: write('whatsapp.flow', (audience, { body }) =>
      startFlow(audience, conversationWith(audience, body.key), body.workflow_id),
    ),
    [`GET ${BASE}/whatsapp/messages/{name}`]: (call) => {
      accountOf(call);
      return sentMedia(call.ids.name ?? '');
    },

    [`GET ${BASE}/reply-rules`]: read(({ rules, ruleEvents }) => ({ rules, events: ruleEvents })),
    [`POST ${BASE}/reply-rules`]: write('reply_rules.save', (audience, { body }) => {
      const rule = { ...body, id: asText(body.id) || `rule-${randomUUID()}` } as Audience['rules'][number];
      const at = audience.rules.findIndex(({ id }) => id === rule.id);
      audience.rules.splice(at < 0 ? audience.rules.length : at, at < 0 ? 0 : 1, rule);
      tellRule(audience, 'rule_saved', rule.name);
      return { rule };
    }),
    [`DELETE ${BASE}/reply-rules/{rule}`]: write('reply_rules.delete', (audience, { ids }) => {
      const rule = found(audience.rules, ids.rule);
      audience.rules = audience.rules.filter((one) => one !== rule);
      tellRule(audience, 'rule_deleted', rule.name);
    }),

    [`GET ${BASE}/activity`]: read(listAttempts),
    [`GET ${BASE}/activity/admin`]: read(listAttempts),
    [`POST ${BASE}/activity/client-events`]: read((audience, { body }) => {
      const { area, phase, method, client_request_id } = textsOf(
        body,
        'area',
        'phase',
        'method',
        'client_request_id',
      );
      audience.attempts.unshift({
        id: `attempt-${randomUUID()}`,
        started_at: Date.now() / 1000,
        operation: `${area}.${method?.toLowerCase()}`,
        source: 'browser',
        status: 'client_reported',
        duration_ms: null,
        error_type: phase,
        client_request_id,
        references: {},
      });
      return { ok: true };
    }),

    'GET /audiences/settings': (call) => {
      const own = numbers.numbersOf(accountOf(call).id);
      return page(
        'WhatsApp accounts',
        html`
          <p>${String(own.length)} numbers are connected.</p>
          <form method="post"><button>Connect an account</button></form>
        `,
      );
    },
    'POST /audiences/settings': (call) => {
      const { id } = accountOf(call);
      return onPress(() => {
        numbers.connect(id);
        return '/audiences/settings';
      })(call);
    },
  };

  const controls = {
    /** A customer writes in the first owner's conversation with this key; by default the newest one. */
    customerWrites(message: Partial<Message>, key = 'conversation-1') {
      const audience = audienceFor(FIRST_OWNER);
      hearCustomer(audience, conversationWith(audience, key), message);
    },
    /** The contact of each run of a journey, a series of messages and other steps that a contact goes through. */
    startedRuns: () => audienceFor(FIRST_OWNER).journeyRuns.map(({ contact }) => contact),
    closeReplyWindow(key = 'conversation-1') {
      conversationWith(audienceFor(FIRST_OWNER), key).openUntil = 0;
    },
    /** The next write is done, but its answer is lost. */
    dropNextAnswer: () => void (dropsNext = true),
    fillLists(count = 2500) {
      const { lists } = audienceFor(FIRST_OWNER);
      while (lists.length < count)
        lists.push({
          id: `list-more-${lists.length}`,
          name: `Customers of day ${lists.length}`,
          description: '',
          source_type: 'app',
          updated_at: timeAt(Date.now() - lists.length * 3_600_000),
          members: new Set(),
        });
    },
    connectNumber: (owner = FIRST_OWNER) => numbers.connect(owner),
    /** WhatsApp doesn't answer when a template is next submitted in the account with this id. */
    failNextSubmission: sends.failNextSubmission,
    /** WhatsApp pauses a template in one account. */
    pauseTemplate(name: string, account: string) {
      for (const one of audienceFor(FIRST_OWNER).sends.official)
        if (one.name === name && one.waba_id === account) one.status = 'PAUSED';
    },
    suppressTests: () => void (audienceFor(FIRST_OWNER).sends.isSuppressed = true),
    /** Somebody else changes a planned send. */
    changeSend(id: string, name?: string) {
      const send = found(audienceFor(FIRST_OWNER).sends.campaigns, id);
      Object.assign(send, { updated: Date.now(), ...(name && { name }) });
    },
    /** Makes a planned send due now. */
    bringForward: (id: string) =>
      void (found(audienceFor(FIRST_OWNER).sends.campaigns, id).starts = Date.now()),
    mailsSent: () => sends.outbox.mails,
    composedCampaigns: () => composed(audienceFor(FIRST_OWNER)),
  };

  const section = () => html`
    <h2>Customers on WhatsApp</h2>
    <form method="post" action="/control/audience/write">
      <select name="key">
        ${audienceFor(FIRST_OWNER)
          .conversations.slice(0, 12)
          .map(
            ({ key, contact }) =>
              html`<option value="${key}">
                ${audienceFor(FIRST_OWNER).contacts.get(contact)!.full_name}
              </option>`,
          )}
      </select>
      <input name="text" placeholder="Message" />
      <button>Write</button>
      <button name="picture" value="yes">Send a picture</button>
      <button formaction="/control/audience/window">Let the reply window run out</button>
    </form>
    <form method="post">
      <button formaction="/control/audience/drop">Lose the next answer</button>
      <button formaction="/control/audience/lists">List 2,500 lists</button>
      <button formaction="/control/audience/suppress">Suppress test emails</button>
    </form>
    <form method="post" action="/control/audience/templates">
      <select name="account">
        ${[...new Set(numbers.numbersOf(FIRST_OWNER).map(({ waba_id }) => waba_id))].map(
          (id) => html`<option>${id}</option>`,
        )}
      </select>
      <button>Fail the next template there</button>
      <input name="name" placeholder="Template" />
      <button name="pause" value="yes">Pause it there</button>
    </form>
    <ul>
      ${sends.outbox.mails.slice(0, 10).map(({ to, text }) => html`<li>${to}: ${text}</li>`)}
    </ul>
  `;

  return {
    routes: {
      ...routes,
      'POST /control/audience/write': onPress(({ key, text = '', picture }) =>
        controls.customerWrites(
          picture
            ? {
                text: '[image]',
                media: [{ type: 'image', url: `${BASE}/whatsapp/messages/cake.png`, caption: text }],
              }
            : { text },
          key,
        ),
      ),
      'POST /control/audience/window': onPress(({ key }) => controls.closeReplyWindow(key)),
      'POST /control/audience/drop': onPress(() => controls.dropNextAnswer()),
      'POST /control/audience/lists': onPress(() => controls.fillLists()),
      'POST /control/audience/suppress': onPress(() => controls.suppressTests()),
      'POST /control/audience/templates': onPress(({ account = '', name = '', pause }) =>
        pause ? controls.pauseTemplate(name, account) : controls.failNextSubmission(account),
      ),
    },
    controls,
    section,
  } satisfies Area;
}

const tellRule = (audience: Audience, event_type: string, name: string) =>
  audience.ruleEvents.unshift({ created_at: timeNow(), event_type, detail: { name } });
