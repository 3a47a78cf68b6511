// All that the contracts screen asks of the platform.
import { route } from '../../../shared/platform-path.ts';
import type { CopyPlace } from '../../controls/working-copy.ts';
import { asList, asNumber, asRecord, asText, texts, type ScreenContext } from '../host/index.ts';
import { isAsSent, orFound } from '../../shared/unanswered.ts';
import { qs, type MakingContext } from '../kits/making/index.ts';
import {
  readContract,
  readFile,
  readLibraryItem,
  readSpec,
  readTemplate,
  readWorkspace,
  type Contract,
  type DeliveryDefaults,
  type LibraryItem,
  type Recipient,
  type Spec,
  type Template,
  type Values,
} from './records.ts';

const BASE = '/api/contracts';

/** Where the app keeps what was typed into a form for a new record of the workspace. Deleted with the workspace. */
export const copyInWorkspace = ({ copyOf }: ScreenContext, wid: string, part: string): CopyPlace => ({
  ...copyOf('workspace', `${wid}/${part}`, route`/api/contracts/workspaces#${wid}`),
  isRecord: false,
});

const id = encodeURIComponent;

type Query = Record<string, string | number | boolean | undefined>;

export interface BulkAnswer {
  preview: boolean;
  items: { title: string; recipients: string[]; error: string; eligible: boolean }[];
}

export interface Assignee {
  user_id: string;
  email: string;
}

export interface Obligation {
  id: string;
  title: string;
  due_date: string;
  status: string;
  assignee_id: string;
  notes: string;
}

export interface TrackingSettings {
  start_mode: string;
  effective_date: string;
  end_date: string;
  duration_months: number;
  renewal: string;
  notice_days: number;
  reminder_days: number;
  terminated_on: string;
  timezone: string;
  notify_owner: boolean;
  obligations: Obligation[];
}

export interface Milestone {
  kind: string;
  date: string;
  title: string;
}

export interface Tracked {
  id: string;
  title: string;
  today: string;
  state: string;
  milestones: Milestone[];
}

export interface QueueItem {
  id: string;
  title: string;
  recipient: string;
  open_requests: number;
  follow_up: string;
  assignee_name: string;
  state: string;
  hours: number | null;
}

interface Finding {
  text: string;
  citations: { document_name: string; page: string; quote: string }[];
}

export interface Clause {
  id: string;
  title: string;
  category: string;
  content: string;
  revision: number;
  archived: boolean;
}

export interface OptionList {
  id: string;
  title: string;
  options: string[];
  archived: boolean;
  revision: number;
}

export interface Entry {
  title: string;
  recipients: Recipient[];
  prefill: Values;
}

export interface RowAnswer {
  index: number;
  id: string;
  title: string;
  error: string;
}

interface Intake {
  enabled: boolean;
  public_title: string;
  revision: number;
  url: string;
}

export interface AccessKey {
  id: string;
  name: string;
  last4: string;
  revoked_at: string;
}

const listOf =
  <Item>(read: (value: unknown) => Item) =>
  (answer: unknown) =>
    asList(answer).map(read);
const textsIn = (value: unknown) => asList(value).map(asText);

function readClause(value: unknown): Clause {
  const clause = asRecord(value);
  return {
    ...clause,
    ...texts(clause, 'id', 'title', 'category', 'content'),
    revision: asNumber(clause.revision),
    archived: clause.archived === true,
  };
}

function readOptionList(value: unknown): OptionList {
  const list = asRecord(value);
  return {
    ...list,
    id: asText(list.id),
    title: asText(list.title),
    options: textsIn(list.options),
    archived: list.archived === true,
    revision: asNumber(list.revision),
  };
}

function readQueueItem(value: unknown): QueueItem {
  const item = asRecord(value);
  return {
    ...texts(item, 'id', 'title', 'recipient', 'assignee_name', 'state'),
    open_requests: asNumber(item.open_requests),
    follow_up: asText(asRecord(item.management).follow_up),
    hours: typeof item.hours === 'number' ? item.hours : null,
  };
}

function readTracked(value: unknown): Tracked {
  const tracked = asRecord(value);
  const projection = asRecord(tracked.projection);
  return {
    id: asText(tracked.id),
    title: asText(tracked.title),
    today: asText(projection.today),
    state: asText(projection.state),
    milestones: asList(projection.milestones).map((one) => {
      const milestone = asRecord(one);
      return { kind: asText(milestone.kind), date: asText(milestone.date), title: asText(milestone.title) };
    }),
  };
}

function readTracking(value: unknown) {
  const record = asRecord(value);
  const projection = asRecord(record.projection);
  return {
    settings: asRecord(record.settings) as Partial<TrackingSettings>,
    revision: asNumber(record.revision),
    ...texts(projection, 'state', 'effective_date', 'end_date', 'notice_date'),
    reminders_available: record.reminders_available === true,
  };
}
export type Tracking = ReturnType<typeof readTracking>;

function readIntake(value: unknown): Intake {
  const intake = asRecord(value);
  return {
    enabled: intake.enabled === true,
    public_title: asText(intake.public_title),
    revision: asNumber(intake.revision),
    url: asText(intake.url),
  };
}

const readRows = (value: unknown): RowAnswer[] =>
  asList(asRecord(value).envelopes).map((one) => {
    const row = asRecord(one);
    return {
      index: asNumber(row.index),
      ...texts(row, 'id', 'title', 'error'),
    };
  });

const linksIn = (value: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries(asRecord(value)).map(([of, link]) => [of, asText(link)]));

export function contractsApi(ctx: MakingContext) {
  const get = (path: string) => ctx.get(BASE + path);
  const post = (path: string, body?: unknown) => ctx.post(BASE + path, body);
  const ask = (path: string, body?: unknown) => ctx.call('ASK', BASE + path, body);
  const set = (path: string, body?: unknown) => ctx.call('SET', BASE + path, body);
  const put = (path: string, body?: unknown) => ctx.put(BASE + path, body);
  const del = (path: string, body?: unknown) => ctx.del(BASE + path, body);
  const space = (wid: string, rest: string) => `/workspaces/${id(wid)}${rest}`;
  const contract = (of: string, rest = '') => `/envelopes/${id(of)}${rest}`;
  const template = (of: string, rest = '') => `/templates/${id(of)}${rest}`;

  /**
   * Saves only if nobody has saved since the owner read the record: the platform compares `revision`. If its answer is
   * lost, `now` reads the record, to find out whether the save worked.
   */
  function saveOverRevision(path: string, body: object, now: () => Promise<unknown> = () => get(path)) {
    // a copy, since the owner may go on typing in the form
    const { revision, ...sent } = asRecord(structuredClone(body));
    return orFound(
      BASE + path,
      () => put(path, body),
      async () => {
        const found = asRecord(await now());
        return asNumber(found.revision) > asNumber(revision) && isAsSent(found, sent) ? found : undefined;
      },
    );
  }

  return {
    // calls about workspaces and their businesses, and whether contracts are available at all
    isEnabled: async () => asRecord(await get('/capabilities')).enabled === true,
    workspaces: async () => listOf(readWorkspace)(await get('/workspaces')),
    businesses: async () =>
      asList(await get('/businesses')).map((one) => {
        const business = asRecord(one);
        return { id: asText(business.id), name: asText(business.name) };
      }),
    createWorkspace: async (business_id: string, name: string) =>
      readWorkspace(await post('/workspaces', { business_id, name })),

    // calls about a workspace's contracts and templates
    contracts: async (wid: string, query: Query): Promise<Contract[]> =>
      listOf(readContract)(await get(space(wid, `/envelopes${qs(query)}`))),
    templates: async (wid: string, archived?: boolean): Promise<Template[]> =>
      listOf(readTemplate)(await get(space(wid, `/templates${qs({ archived })}`))),
    stats: async (wid: string) =>
      Object.fromEntries(
        Object.entries(asRecord(await get(space(wid, '/stats')))).map(([status, count]) => [
          status,
          asNumber(count),
        ]),
      ),
    bulk: async (wid: string, ids: string[], action: string, execute: boolean): Promise<BulkAnswer> => {
      const call = !execute ? ask : action === 'remind' ? post : set;
      const answer = asRecord(await call(space(wid, '/bulk-actions'), { ids, action, execute }));
      const items = asList(answer.items).map((one) => {
        const item = asRecord(one);
        return {
          title: asText(item.title),
          recipients: textsIn(item.recipients),
          error: asText(item.error),
          eligible: item.eligible === true,
        };
      });
      return { preview: !execute, items };
    },
    /** The platform's paths of files to download, for `save` and `saveTable` in `shell.ts`. */
    paths: {
      list: (wid: string, query: Query) => space(wid, `/export.csv${qs(query)}`),
      answers: (wid: string, query: Query) => space(wid, `/answers.csv${qs(query)}`),
      evidenceOfMany: (wid: string) => space(wid, '/evidence.zip'),
      evidence: (of: string) => contract(of, '/evidence'),
      file: (of: string) => `/files/${id(of)}?download=true`,
      source: (of: string) => `/files/${id(of)}`,
      calendar: (wid: string) => space(wid, '/lifecycle.ics'),
    },

    // calls about one contract
    contract: async (of: string) => readContract(await get(contract(of))),
    signingLink: async (of: string, recipient_id: string, replace: boolean) =>
      asText(asRecord(await post(contract(of, '/signing-link'), { recipient_id, replace })).url),
    async send(of: string, revision: number, expires_days: number, reminder_days: number) {
      const body = { revision, include_signing_links: true, expires_days, reminder_days };
      const answer = asRecord(await post(contract(of, '/send'), body));
      return { workspace_id: asText(answer.workspace_id), links: linksIn(answer.signing_links) };
    },
    remind: (of: string) => post(contract(of, '/remind')),
    remindOne: (of: string, recipient: string) => post(contract(of, `/recipients/${id(recipient)}/remind`)),
    requests: async (of: string) =>
      asList(await get(contract(of, '/change-requests'))).map((one) =>
        texts(one, 'id', 'message', 'status', 'response'),
      ),
    reply: (of: string, request: string, response: string) =>
      post(contract(of, `/change-requests/${id(request)}/resolve`), { response }),
    void: (of: string, reason: string) =>
      orFound(
        BASE + contract(of, '/void'),
        () => set(contract(of, '/void'), { reason }),
        async () => {
          const found = readContract(await get(contract(of)));
          return found.status === 'voided' ? found : undefined;
        },
      ),
    archive: (of: string, archived: boolean) => set(contract(of, '/archive'), { archived }),
    /** The content for a copy of the contract; undefined if the platform sent none. */
    async copy(of: string): Promise<Spec | undefined> {
      const { spec } = asRecord(await ask(contract(of, '/copy')));
      return spec ? readSpec(spec) : undefined;
    },
    async password(of: string) {
      const state = asRecord(await get(contract(of, '/signing-password')));
      return { configured: state.configured === true, available: state.available === true };
    },
    setPassword: (of: string, revision: number, password: string | null) =>
      put(contract(of, '/signing-password'), { revision, password }),
    assignees: async (wid: string): Promise<Assignee[]> =>
      asList(await get(space(wid, '/lifecycle-assignees'))).map((one) => {
        const person = asRecord(one);
        return { user_id: asText(person.user_id), email: asText(person.email) };
      }),
    saveManagement: (of: string, body: object) => put(contract(of, '/management'), body),
    setReminders: (of: string, days: number) => put(contract(of, '/reminder-schedule'), { days }),
    tracking: async (of: string) => readTracking(await get(contract(of, '/lifecycle'))),
    saveTracking: async (of: string, settings: TrackingSettings, revision: number) =>
      readTracking(await saveOverRevision(contract(of, '/lifecycle'), { settings, revision })),
    async analyze(of: string, question: string) {
      const answer = asRecord(await ask(contract(of, '/analysis'), { question }));
      return {
        unreadable: asList(answer.unreadable_pages).map((one) => asText(asRecord(one).page)),
        findings: asList(answer.findings).map((one): Finding => {
          const finding = asRecord(one);
          const citations = asList(finding.citations).map((citation) =>
            texts(citation, 'document_name', 'page', 'quote'),
          );
          return { text: asText(finding.text), citations };
        }),
      };
    },
    retryDelivery: (of: string, delivery: string) => post(contract(of, `/deliveries/${id(delivery)}/retry`)),

    // calls of the editor
    createDraft: async (wid: string, body: object) => readContract(await set(space(wid, '/envelopes'), body)),
    updateDraft: async (wid: string, of: string, body: object) =>
      readContract(await put(space(wid, contract(of)), body)),
    validate: (wid: string, spec: Spec) => ask(space(wid, '/validate'), { spec }),
    files: async (wid: string) => listOf(readFile)(await get(space(wid, '/files'))),
    upload: async (wid: string, file: File, language: string) =>
      readFile(await ctx.upload(BASE + space(wid, '/files'), file, { language })),
    compose: async (wid: string, title: string, text: string, language: string) =>
      readFile(await post(space(wid, '/compose'), { title, text, format: 'html', language })),
    /** The picture of a page; empty if it couldn't be read. */
    pagePicture: (file: string, page: number) =>
      ctx.picture(`${BASE}/files/${id(file)}?page=${page}`, 'image/png'),
    async suggestFields(file: string, page: number, language: string) {
      const answer = asRecord(await ask(`/files/${id(file)}/field-suggestions`, { page, language }));
      return { fields: asList(answer.fields).map(asRecord), title: asText(answer.suggested_title) };
    },
    async mailPreview(wid: string, { title, message, language, recipient_experience }: Spec) {
      const body = { title, message, language, recipient_experience };
      const answer = asRecord(await ask(space(wid, '/mail-preview'), body));
      return { subject: asText(answer.subject), html: asText(answer.html) };
    },
    defaultsRevision: async (wid: string) =>
      asNumber(asRecord(await get(space(wid, '/delivery-defaults'))).revision),
    async saveDefaults(wid: string, revision: number, defaults: DeliveryDefaults) {
      const answer = asRecord(
        await saveOverRevision(space(wid, '/delivery-defaults'), { revision, defaults }),
      );
      return {
        defaults: asRecord(answer.defaults) as DeliveryDefaults,
        revision: asNumber(answer.revision),
      };
    },
    async whatsAppOptions(wid: string, phone_number_id: string) {
      const path = `/copy-whatsapp-options?phone_number_id=${id(phone_number_id)}`;
      const answer = asRecord(await get(space(wid, path)));
      return {
        senders: asList(answer.senders).map((one) => {
          const sender = asRecord(one);
          return {
            phone_number_id: asText(sender.phone_number_id),
            display_phone: asText(sender.display_phone),
            can_send: sender.can_send === true,
          };
        }),
        templates: asList(answer.templates).map((one) => {
          const found = asRecord(one);
          return { name: asText(found.name), language: asText(found.language) };
        }),
      };
    },

    // calls about templates
    createTemplate: (wid: string, name: string, spec: Spec) => post(space(wid, '/templates'), { name, spec }),
    updateTemplate: (of: string, body: { revision: number; [content: string]: unknown }) =>
      saveOverRevision(template(of), body, () => get(template(of, `/versions/${body.revision + 1}`))),
    archiveTemplate: (of: string, archived: boolean) => set(template(of, '/archive'), { archived }),
    async inventory(of: string) {
      const answer = asRecord(await get(template(of, '/inventory')));
      return {
        revision: asText(answer.revision),
        fields: asNumber(answer.fields),
        roles: asList(answer.roles).length,
        option_lists: asList(answer.option_lists).length,
        documents: asList(answer.documents).map(readFile),
        usage: asList(answer.usage).map((one) => {
          const used = asRecord(one);
          return {
            id: asText(used.id),
            title: asText(used.title),
            revision: asText(asRecord(used.source).revision),
          };
        }),
      };
    },
    versions: async (of: string) =>
      asList(await get(template(of, '/versions'))).map((one) => {
        const version = asRecord(one);
        return { revision: asNumber(version.revision), name: asText(version.name) };
      }),
    version: async (of: string, revision: number) =>
      asRecord(asRecord(await get(template(of, `/versions/${revision}`))).spec),
    intake: async (of: string) => readIntake(await get(template(of, '/intake'))),
    saveIntake: async (of: string, body: object) =>
      readIntake(await saveOverRevision(template(of, '/intake'), body)),
    async previewRows(of: string, entries: Entry[]) {
      const answer = await ask(template(of, '/bulk-preview'), { entries });
      return { rows: readRows(answer), revision: asNumber(asRecord(answer).template_revision) };
    },
    createRows: async (of: string, entries: Entry[], request_key: string, template_revision: number) =>
      readRows(await set(template(of, '/bulk'), { entries, request_key, template_revision })),

    // calls about the workspace as a whole
    trackedContracts: async (wid: string) => listOf(readTracked)(await get(space(wid, '/lifecycle'))),
    async queue(wid: string, which: 'work-queue' | 'process-report') {
      const answer = asRecord(await get(space(wid, `/${which}`)));
      return { items: asList(answer.items).map(readQueueItem), truncated: answer.truncated === true };
    },

    // calls about what a workspace uses again and again: contacts, saved filters, clauses and option lists
    library: async (wid: string, kind: string): Promise<LibraryItem[]> =>
      listOf(readLibraryItem)(await get(space(wid, `/assets/${kind}`))),
    addToLibrary: async (wid: string, kind: string, name: string, payload: object) =>
      readLibraryItem(await post(space(wid, `/assets/${kind}`), { name, payload })),
    changeContact: (wid: string, of: string, body: object) =>
      saveOverRevision(space(wid, `/assets/contact/${id(of)}`), body, async () =>
        asList(await get(space(wid, '/assets/contact'))).find((one) => asRecord(one).id === of),
      ),
    deleteFromLibrary: (wid: string, kind: string, { id: of, revision }: LibraryItem) =>
      del(space(wid, `/assets/${kind}/${id(of)}`), { revision }),
    clauses: async (wid: string, archived: boolean) =>
      listOf(readClause)(await get(space(wid, `/clauses${qs({ archived })}`))),
    clauseVersions: async (wid: string, of: string) =>
      listOf(readClause)(await get(space(wid, `/clauses/${id(of)}/versions`))),
    saveClause: (wid: string, clause: Clause) =>
      clause.id
        ? saveOverRevision(
            space(wid, `/clauses/${id(clause.id)}`),
            clause,
            async () => asList(await get(space(wid, `/clauses/${id(clause.id)}/versions`)))[0],
          )
        : post(space(wid, '/clauses'), clause),
    optionLists: async (wid: string, archived: boolean) =>
      listOf(readOptionList)(await get(space(wid, `/option-lists${qs({ archived })}`))),
    optionList: async (wid: string, of: string) =>
      readOptionList(await get(space(wid, `/option-lists/${id(of)}`))),
    optionListVersions: async (wid: string, of: string, before?: number) =>
      listOf(readOptionList)(await get(space(wid, `/option-lists/${id(of)}/versions${qs({ before })}`))),
    saveOptionList: async (wid: string, of: string, body: object) =>
      readOptionList(
        await (of
          ? saveOverRevision(space(wid, `/option-lists/${id(of)}`), body)
          : post(space(wid, '/option-lists'), body)),
      ),
    importOptions: async (wid: string, file: File, fields: Record<string, string>) =>
      textsIn(asRecord(await ctx.upload(BASE + space(wid, '/option-list-import'), file, fields)).options),

    // the team, and the keys and the webhook that connect other programs
    members: async (wid: string) =>
      asList(await get(space(wid, '/members'))).map((one) => {
        const member = asRecord(one);
        return { email: asText(member.email), role: asText(member.role) };
      }),
    setMember: (wid: string, email: string, role: string) => post(space(wid, '/members'), { email, role }),
    keys: async (wid: string): Promise<AccessKey[]> =>
      asList(await get(space(wid, '/api-keys'))).map((one) =>
        texts(one, 'id', 'name', 'last4', 'revoked_at'),
      ),
    /** Creates a key and returns it: later it can't be read again. Empty if the answer was lost; the key may exist. */
    createKey: (wid: string, name: string) =>
      orFound(
        BASE + space(wid, '/api-keys'),
        async () => asText(asRecord(await post(space(wid, '/api-keys'), { name })).key),
        async () => '',
      ),
    revokeKey: (wid: string, of: string) => del(space(wid, `/api-keys/${id(of)}`)),
    webhook: async (wid: string) => asRecord(await get(space(wid, '/webhook'))),
    /** Saves the webhook. Returns its new secret, or an empty text if the platform made none. */
    saveWebhook: async (wid: string, settings: object) =>
      asText(asRecord(await put(space(wid, '/webhook'), settings)).secret),

    table: async (path: string) => (await ctx.binary('GET', BASE + path)).blob.text(),
    /** Asks the owner where to save the file, then fetches it. Returns false if the owner cancels. */
    saveFile: async (path: string, name: string, body?: unknown) =>
      (await ctx.saveFile(BASE + path, name, body)) !== '',
  };
}
