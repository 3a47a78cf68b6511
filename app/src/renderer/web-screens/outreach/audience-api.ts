// The audience screen's calls to the platform.
import { route, type Route } from '../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText } from '../../screens/host/index.ts';
import { isAsSent, orFound } from '../../shared/unanswered.ts';
import type { ColumnViews, TableSort } from '../kit/index.ts';
import { messageApi } from '../messages/requests.ts';
import { platformFetch } from '../runtime/index.ts';
import { readActivity } from './settings/activity-records.ts';
import { readConsentHistory, readPermissions } from './permissions/consent-records.ts';
import type { AudienceFilters } from './contacts/audience-filters.ts';
import { readContactEvents } from './contacts/contact-events.ts';
import { readConversations, readMessage } from './conversations/conversation-records.ts';
import {
  readContact,
  readDashboard,
  readList,
  readWorkflows,
  type AudienceContact,
  type AudienceList,
} from './records.ts';
import type { Requester, RequestOptions } from './requests.ts';
import { sendsApi } from './sends/sends-api.ts';
import { readReplyRules, type ReplyRule } from './settings/reply-rule-records.ts';

const LISTS_AT_ONCE = 1000;
export const PAGE_SIZE = 50;

interface Page {
  search: string;
  page: number;
  sort: TableSort;
}

export type EmailPolicy = Record<string, unknown>;

export interface ImportResult {
  imported: number;
  skipped: number;
}

const readImport = (answer: unknown): ImportResult => {
  const { imported, skipped } = asRecord(answer);
  return { imported: asNumber(imported), skipped: asNumber(skipped) };
};

export type AudienceApi = ReturnType<typeof audienceApi>;

/** The audience screen's calls to the platform. Its sections get them as `useAudience().api`. */
export function audienceApi(request: Requester) {
  const write = (method: RequestOptions['method']) => (path: Parameters<Requester>[0], body?: object) =>
    request(path, { method, body });
  const [post, set, ask] = [write('POST'), write('SET'), write('ASK')];
  const [put, remove] = [write('PUT'), write('DELETE')];

  async function lists(): Promise<AudienceList[]> {
    const all: AudienceList[] = [];
    for (;;) {
      const answer = await request(route`/api/audience/lists?limit=${LISTS_AT_ONCE}&offset=${all.length}`);
      const page = asList(asRecord(answer).lists).map(readList);
      all.push(...page);
      if (page.length < LISTS_AT_ONCE) return all;
    }
  }

  /** Creates a contact list. Names are unique: if no answer came, looking up the name tells whether it was made. */
  const addList = (path: Route, body: { name: string }) =>
    orFound(
      path,
      async () => readList(asRecord(await post(path, body)).list),
      async () => (await lists()).find(({ name }) => name === body.name.trim()),
    );

  return {
    request,
    /** The calls to the platform that message editors need. */
    writing: messageApi(request),
    sends: sendsApi(request),
    async dashboard() {
      const [answer, all] = await Promise.all([request(route`/api/audience/dashboard`), lists()]);
      return readDashboard(answer, all);
    },
    setSending: (is_enabled: boolean) => put(route`/api/audience/settings`, { is_enabled }),
    setAutomation: (id: string, enabled: boolean) => put(route`/api/audience/automations/${id}`, { enabled }),
    workflows: async () => readWorkflows(await request(route`/api/audience/workflows?limit=500`)),
    columnViews: async () =>
      asRecord(asRecord(await request(route`/api/audience/view-preferences`)).views) as ColumnViews,
    saveColumns: (table: string, columns: string[]) =>
      put(route`/api/audience/view-preferences/${table}`, { columns }),

    lists,
    addList: (body: { name: string; description: string }) => addList(route`/api/audience/lists`, body),
    addListFromFilters: (body: { name: string; description: string; filters: AudienceFilters }) =>
      addList(route`/api/audience/lists/from-filters`, body),
    archiveList: (id: string) => remove(route`/api/audience/lists/${id}`),
    async importFile(list: string, file: File) {
      const form = new FormData();
      form.append('file', file);
      return readImport(await post(route`/api/audience/lists/${list}/import-file`, form));
    },
    importText: async (list: string, raw_text: string) =>
      readImport(await post(route`/api/audience/lists/${list}/import-text`, { raw_text })),

    async contacts({ search, page, sort: { key, direction } }: Page, list: string) {
      const answer = asRecord(
        await request(
          route`/api/audience/contacts?limit=${PAGE_SIZE}&offset=${page * PAGE_SIZE}&status=any&search=${search}&list_id=${list}&sort=${key}&direction=${direction}&include_activity=true`,
        ),
      );
      return { rows: asList(answer.contacts).map(readContact), count: asNumber(answer.count) };
    },
    addContact({
      list_ids,
      ...person
    }: { list_ids: string[] } & Pick<AudienceContact, 'full_name' | 'email' | 'phone'>) {
      const path = route`/api/audience/contacts`;
      return orFound<unknown>(
        path,
        () => post(path, { ...person, list_ids }),
        async () => {
          const search = person.email.trim() || person.phone.trim();
          const found = route`/api/audience/contacts?limit=${PAGE_SIZE}&status=any&search=${search}&list_id=${list_ids[0] ?? ''}`;
          return asList(asRecord(await request(found)).contacts).find((one) =>
            isAsSent(readContact(one), person),
          );
        },
      );
    },
    tags: async () => asList(asRecord(await request(route`/api/audience/contacts/tags`)).tags).map(asText),
    async preview(filters: AudienceFilters) {
      const answer = asRecord(await ask(route`/api/audience/contacts/preview`, { filters, limit: 3 }));
      return { count: asNumber(answer.count), sample: asList(answer.sample).map(readContact) };
    },
    contact: async (id: string) =>
      readContact(asRecord(await request(route`/api/audience/contacts/${id}`)).contact),
    contactHistory: async (id: string, kind: string, page: number, size: number) =>
      readContactEvents(
        await request(
          route`/api/audience/contacts/${id}/history?kind=${kind}&limit=${size}&offset=${page * size}`,
        ),
      ),

    /** The raw response: the report as a file, or a refusal as JSON. */
    exportContactActivity: (id: string, format: string, lang: string) =>
      platformFetch(route`/api/audience/contacts/${id}/export?format=${format}&lang=${lang}`),

    permissions: async (view: string, { search, page, sort: { key, direction } }: Page) =>
      readPermissions(
        await request(
          route`/api/audience/permissions?view=${view}&search=${search}&offset=${page * PAGE_SIZE}&sort=${key}&direction=${direction}`,
        ),
      ),
    consentHistory: async (id: string, page: number, { key, direction }: TableSort) =>
      readConsentHistory(
        await request(
          route`/api/audience/permissions/${id}/history?offset=${page * PAGE_SIZE}&sort=${key}&direction=${direction}`,
        ),
      ),

    conversations: async (filter: string, { search, page, sort: { key, direction } }: Page) =>
      readConversations(
        await request(
          route`/api/audience/whatsapp/conversations?limit=${PAGE_SIZE}&offset=${page * PAGE_SIZE}&search=${search}&filter=${filter}&sort=${key}&direction=${direction}`,
        ),
      ),
    conversation: async (key: string) =>
      readConversations(await request(route`/api/audience/whatsapp/conversations?key=${key}&limit=1`))
        .rows[0],
    /** The newest messages, or those before `cursor`. */
    async messages(key: string, cursor?: string) {
      const answer = asRecord(
        await request(route`/api/audience/whatsapp/replies?key=${key}&limit=100&cursor=${cursor}`),
      );
      return {
        messages: asList(answer.replies).map(readMessage),
        cursor: answer.has_more === true ? asText(answer.next_cursor) : '',
      };
    },
    canReply: async (key: string) =>
      asRecord(await request(route`/api/audience/whatsapp/conversation-actions?key=${key}`)).can_reply ===
      true,
    /**
     * True if this contact opted out or is blocked. On WhatsApp the owner may then reply to the contact's messages, but
     * not start a flow.
     */
    async hasOptedOut(phone: string) {
      if (!phone) return false;
      const { contacts } = asRecord(
        await request(
          route`/api/audience/permissions?view=blocked&search=${phone}&offset=0&sort=name&direction=asc`,
        ),
      );
      return readPermissions({ contacts }).rows.some(
        (one) => one.phone === phone && (one.status !== 'active' || one.consent.whatsapp_opt_out),
      );
    },
    /** Sends a reply. Returns its status: "sent", "failed", or anything else while the outcome isn't known. */
    async reply(key: string, text: string, request_id: string) {
      const answer = await set(route`/api/audience/whatsapp/conversation-reply`, { key, text, request_id });
      return asText(asRecord(asRecord(answer).message).status);
    },
    startFlow: (key: string, workflow_id: string) =>
      post(route`/api/audience/whatsapp/conversation-flow`, { key, workflow_id }),

    /** The topics and limits for email, with all fields: those that the app doesn't know are saved back unchanged. */
    emailPolicy: async () => asRecord(asRecord(await request(route`/api/audience/email/policy`)).policy),
    saveEmailPolicy: async (policy: EmailPolicy) =>
      asRecord(asRecord(await put(route`/api/audience/email/policy`, policy)).policy),
    /** The contact with this email address; undefined if none or several have it. */
    async contactWithEmail(email: string) {
      const filters = { email, status: 'any' };
      const answer = await ask(route`/api/audience/contacts/query`, { filters, limit: 2 });
      const wanted = email.trim().toLowerCase();
      const found = asList(asRecord(answer).contacts)
        .map(readContact)
        .filter((one) => one.email.toLowerCase() === wanted);
      return found.length === 1 ? found[0] : undefined;
    },
    requestEmailConfirmation: async (contact_id: string, app_id: string, language: string) =>
      asText(
        asRecord(await post(route`/api/audience/email/confirmation`, { contact_id, app_id, language }))
          .status,
      ),

    replyRules: async () => readReplyRules(await request(route`/api/audience/reply-rules`)),
    saveReplyRule({ id, ...rule }: ReplyRule) {
      const path = route`/api/audience/reply-rules`;
      return orFound<unknown>(
        path,
        () => post(path, { ...rule, id }),
        async () => readReplyRules(await request(path)).rules.find((one) => isAsSent(one, rule)),
      );
    },
    removeReplyRule: (id: string) => remove(route`/api/audience/reply-rules/${id}`),

    activity: async (isForAll: boolean, status: string, source: string, before?: string) =>
      readActivity(
        await request(
          isForAll
            ? route`/api/audience/activity/admin?status=${status}&source=${source}&limit=100&before=${before}`
            : route`/api/audience/activity?status=${status}&source=${source}&limit=100&before=${before}`,
        ),
      ),
    isAdministrator: async () =>
      asRecord(asRecord(await request(route`/api/auth/me`)).user).is_admin === true,
  };
}
