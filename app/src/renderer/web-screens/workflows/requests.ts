// The workflow builder's calls to the platform.
import { route, type Route } from '../../../shared/platform-path.ts';
import { asList, asRecord, asText, texts } from '../../screens/host/index.ts';
import { orFound } from '../../shared/unanswered.ts';
import type { TableSort } from '../kit/index.ts';
import { countRecipients } from '../messages/recipient-count.ts';
import { messageApi, type Request } from '../messages/requests.ts';
import { readTemplate } from '../messages/templates.ts';
import { readWhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { readRun, type JourneyRun } from './model/figures.ts';
import { journeyGraphOf, type Data, type JourneyGraph } from './model/graph.ts';

export interface JourneyWorkflow {
  id: string;
  name: string;
  description: string;
  status: string;
  graph: JourneyGraph;
  /** The app writes only `workflow_versions` and `published_at`. */
  settings: Data;
  entry_channel: string;
  entry_message_id: string;
  entry_app_id: string;
  updated_at: string;
}

export function readJourney(value: unknown): JourneyWorkflow {
  const journey = asRecord(value);
  return {
    ...texts(journey, 'id', 'name', 'description', 'status', 'entry_channel', 'entry_message_id'),
    ...texts(journey, 'entry_app_id', 'updated_at'),
    graph: journeyGraphOf(journey),
    settings: asRecord(journey.settings),
  };
}

/** The fields that are sent when a journey is saved. */
export type JourneyFields = Pick<JourneyWorkflow, 'name' | 'description' | 'graph' | 'settings'>;

export interface LibraryQuery {
  search: string;
  page: number;
  sort: TableSort;
}

const PAGE = 50;

const readNamed = (value: unknown) => texts(value, 'id', 'name');

export type JourneyApi = ReturnType<typeof journeyApi>;

export function journeyApi(request: Request) {
  const post = (path: Route, body: object = {}) => request(path, { method: 'POST', body });
  const ask = (path: Route, body: object = {}) => request(path, { method: 'ASK', body });
  const journeyIn = (answer: unknown) => readJourney(asRecord(answer).workflow);

  async function library({ search, page, sort }: LibraryQuery) {
    const answer = asRecord(
      await request(
        route`/api/audience/workflows?limit=${PAGE}&offset=${page * PAGE}&search=${search}&sort=${sort.key}&direction=${sort.direction}`,
      ),
    );
    return { rows: asList(answer.workflows).map(readJourney), hasMore: answer.has_more === true };
  }

  /** The journey as the platform has it now. */
  async function current({ id, name }: Pick<JourneyWorkflow, 'id' | 'name'>) {
    const sort = { key: 'updated', direction: 'desc' } as const;
    // a journey that was renamed since `name` was read is among those that were changed last
    for (const search of name ? [name, ''] : ['']) {
      const found = (await library({ search, page: 0, sort })).rows.find((one) => one.id === id);
      if (found) return found;
    }
    return undefined;
  }

  /** The journey's runs. The platform may answer 404 if there are none. */
  async function runs(id: string): Promise<JourneyRun[]> {
    const answer = await request(route`/api/audience/workflows/${id}/runs`).catch((failure: unknown) => {
      if (Object(failure).status === 404) return {};
      throw failure;
    });
    return asList(asRecord(answer).runs).map(readRun);
  }

  /** A launch reaches many people, so it must not happen twice. If no answer came, new runs tell that it has begun. */
  async function launch(journey: Pick<JourneyWorkflow, 'id' | 'name'>, body: object) {
    const { id } = journey;
    const path = route`/api/audience/workflows/${id}/launch`;
    const before = new Set((await runs(id)).map((run) => run.id));
    return orFound(
      path,
      async () => journeyIn(await post(path, body)),
      async () => ((await runs(id)).every((run) => before.has(run.id)) ? undefined : current(journey)),
    );
  }

  /** Approves the journey. If no answer came, the journey's status tells whether it was approved. */
  function approve(journey: Pick<JourneyWorkflow, 'id' | 'name'>) {
    const path = route`/api/audience/workflows/${journey.id}/approve`;
    return orFound(
      path,
      async () => journeyIn(await post(path)),
      async () => {
        const now = await current(journey);
        return now?.status === 'draft' ? undefined : now;
      },
    );
  }

  return {
    reach: (list: string, channel: string) =>
      countRecipients(
        request,
        { list_ids: [list] },
        ['sms', 'email'].includes(channel) ? channel : 'whatsapp_template',
      ),
    writing: messageApi(request),
    library,
    current,
    create: async (name: string, graph: Pick<JourneyGraph, 'nodes' | 'edges'>) =>
      journeyIn(await post(route`/api/audience/workflows`, { name, graph })),
    draft: async (body: { prompt: string; name: string; language: string }) =>
      journeyIn(await post(route`/api/audience/workflows/draft`, body)),
    check: (graph: JourneyGraph) => ask(route`/api/audience/workflows/validate`, { graph }),
    save: (id: string, { name, description, graph, settings }: JourneyFields) =>
      request(route`/api/audience/workflows/${id}`, {
        method: 'PUT',
        body: { name, description, graph, settings },
      }),
    approve,
    launch,
    runs,
    controlRun: ({ id, updated_at }: JourneyRun, action: 'pause' | 'resume' | 'stop') =>
      request(route`/api/audience/data/runs/${id}`, {
        method: 'SET',
        body: { action, expected_updated_at: updated_at },
      }),

    async dashboard() {
      const answer = asRecord(await request(route`/api/audience/dashboard`));
      return {
        lists: asList(answer.lists).map(readNamed),
        agents: asList(answer.reply_agents).map(readNamed),
        senders: asList(answer.senders).map(readWhatsAppNumber),
      };
    },
    /** The templates of one number's WhatsApp account. */
    async templates(number: string, account = '') {
      const answer = await request(
        route`/api/audience/templates?phone_number_id=${number}&waba_id=${account || undefined}`,
      );
      return asList(asRecord(answer).official_whatsapp_templates).map((one) => ({
        ...readTemplate(one),
        waba_id: account,
      }));
    },
    async findContacts(search: string) {
      const answer = await ask(route`/api/audience/contacts/query`, { filters: { search }, limit: 20 });
      return asList(asRecord(answer).contacts).map((one) => ({
        ...readNamed(one),
        name: asText(asRecord(one).full_name),
        phone: asText(asRecord(one).phone),
      }));
    },
    addReplyAgent: async (body: object) =>
      readNamed(asRecord(await post(route`/api/audience/data/reply-agents`, body)).agent),
  };
}
