// The business systems (pages, posts and phone agents that bring customers) that agents have built for the open
// business, as last read, and what is new in them.
import { errorText, readUpToDate, type ScreenContext } from '../../host/index.ts';
import { newCard, type WorkKind } from '../board/card.ts';
import type { Mission } from '../board/mission.ts';
import type { Thread } from '../conversation/thread.ts';
import type { CoreNews } from '../news.ts';
import { ofSystem, type Product, type Products } from '../results/products.ts';
import type { Calls, Handoff } from '../routes.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import type { SystemCalls } from './calls.ts';
import { partState, type BusinessSystem, type SystemPart, type SystemRow } from './system.ts';

/** The parts of a system whose results are read from the agents' work. Those of posts are in the system's record. */
const WITH_FILES = ['video', 'image', 'mail', 'site', 'app'];
const NEWS_MS = 60 * 60_000;
const WEEK_HOURS = 168;

interface ChatLine {
  text: string;
  isTheirs: boolean;
}

export type Systems = ReturnType<typeof openSystems>;

interface Parts {
  ctx: ScreenContext;
  calls: Calls;
  systemCalls: SystemCalls;
  mission: Mission;
  products: Products;
  /** The conversation, which gets a note about each new customer and each new description of an audience. */
  thread: Thread;
  /** The records read so far, by system id. */
  records: Map<string, BusinessSystem>;
}

export function openSystems(
  { ctx, calls, systemCalls, mission, products, thread, records }: Parts,
  { changed, wanted }: CoreNews,
) {
  let list: SystemRow[] = [];
  /** The results of each task that an agent was given. Those of tasks that aren't on the board are read only once. */
  const works = new Map<string, { isEarlier: boolean; products: Product[] }>();
  const fresh = new Map<string, number>();
  let isBusy = false;
  let failure = '';
  let newsAt = 0;
  let person = '';
  let chat: ChatLine[] = [];
  let week: Promise<Handoff[]> | undefined;

  async function loadList() {
    list = (await systemCalls.systems().catch(() => undefined)) ?? list;
    changed.tell();
  }

  async function load(id: string) {
    if (!id || isBusy) return;
    isBusy = true;
    try {
      const system = await readUpToDate(
        () => systemCalls.system(id),
        () => !ctx.signal.aborted,
      );
      if (!system) return;
      const before = records.get(id);
      records.set(id, system);
      if (before) tellNews(before, system);
      await Promise.all([...system.parts.map(readWorks), readChat(system)]);
      failure = '';
    } catch (why) {
      failure = errorText(why);
    } finally {
      isBusy = false;
    }
    changed.tell();
  }

  function tellNews(before: BusinessSystem, system: BusinessSystem) {
    const known = new Set(before.customers.map(({ id }) => id));
    for (const { id, name, phone, email, isTest } of system.customers) {
      if (isTest || known.has(id)) continue;
      fresh.set(id, Date.now());
      note(t('newCustomer', { name: name || phone || email }));
    }
    if (system.audience && !before.audience)
      note(t('audReady'), () => wanted.tell({ of: 'product', product: ofSystem(system, 'audience') }));
  }

  function note(text: string, open?: () => void) {
    newsAt = Date.now();
    thread.add('done', text, { open });
  }

  async function readWorks(part: SystemPart) {
    const { handoff, kind, title } = part;
    if (!handoff || !WITH_FILES.includes(kind)) return;
    const current = mission.cards().find(({ id }) => id === handoff);
    if (current) {
      works.set(handoff, { isEarlier: false, products: products.of(current, kind as WorkKind) });
      return;
    }
    if (works.get(handoff)?.isEarlier || partState(part) === 'working') return;
    week ??= calls.handoffs(WEEK_HOURS, 300).catch(() => []);
    const earlier = (await week).find(({ id }) => id === handoff);
    if (!earlier) return;
    const card = newCard({ ...earlier, goal: title }, { kind: kind as WorkKind });
    await mission.follow(card);
    works.set(handoff, { isEarlier: true, products: products.of(card, kind as WorkKind) });
  }

  /** Reads what the WhatsApp agent and the customer whose entry is open wrote to each other. */
  async function readChat({ customers, whatsapp }: BusinessSystem) {
    const own = person;
    const steps = customers.find(({ id }) => id === own)?.steps ?? [];
    const conversation = steps.find((step) => step.kind === 'whatsapp' && step.conversation)?.conversation;
    const messages =
      conversation && whatsapp?.agent
        ? await calls.messages(whatsapp.agent, conversation, 30).catch(() => [])
        : [];
    if (own !== person) return;
    chat = messages
      .filter(({ role, content }) => ['user', 'assistant'].includes(role) && plain(content))
      .slice(-8)
      .map(({ role, content }) => ({ text: plain(content).slice(0, 500), isTheirs: role === 'user' }));
  }

  return {
    loadList,
    load,
    list: () => list,
    of: (id: string) => records.get(id),
    all: () => [...records.values()],
    failure: () => failure,
    /** The id of the system that the current request builds; empty if there is none. */
    current: () => list.find(({ id }) => mission.runs().has(id))?.id ?? '',
    worksOf: (part: SystemPart | undefined) => works.get(part?.handoff ?? '')?.products ?? [],
    hasNews: () => Date.now() - newsAt < NEWS_MS,
    isFresh: (customer: string) => Date.now() - (fresh.get(customer) ?? 0) < 20_000,
    person: () => person,
    chat: () => chat,
    openPerson(id: string) {
      [person, chat] = [id, []];
    },
  };
}
