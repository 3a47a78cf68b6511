// The results in the gallery: all that agents made in the last week and that is worth showing, each once, in groups.
import { hasEnded, kindOf, nameOf, newCard, type Card } from '../board/card.ts';
import type { Mission } from '../board/mission.ts';
import { isMachineName } from '../results/addresses.ts';
import type { PagePictures } from '../results/page-pictures.ts';
import { isSoundProduct, ofSystem, type Product, type Products } from '../results/products.ts';
import type { Calls, Handoff, Manager } from '../routes.ts';
import type { Systems } from '../system-map/systems.ts';
import type { Team } from '../team.ts';
import { t } from '../words.ts';
import { WEEK_HOURS } from './agents-latest-work.ts';

export const GROUPS = ['page', 'video', 'image', 'mail', 'doc', 'voice'] as const;
export type Group = (typeof GROUPS)[number];

const FRESH_MS = 60_000;
const MOST_JOBS = 48;
const MOST_SHOWN = 120;
const WORKERS = 6;

export function groupOf(product: Product): Group {
  if (isSoundProduct(product)) return 'voice';
  const { type, kind } = product;
  if (type === 'page' || type === 'video') return type;
  if (type === 'image' && kind !== 'mail') return type;
  return kind === 'mail' ? 'mail' : 'doc';
}

interface Parts {
  calls: Calls;
  mission: Mission;
  team: Team;
  products: Products;
  /** Tells which pages gave no picture, since the gallery leaves such pages out. */
  pages: Pick<PagePictures, 'isBlank'>;
  manager(): Manager | undefined;
  conversation(): string;
  systems: Systems;
}

export type Gallery = ReturnType<typeof openGallery>;

export function openGallery(
  { calls, mission, team, products, pages, manager, conversation, systems }: Parts,
  changed: () => void,
) {
  const gathered = new Map<string, Product>();
  let isBusy = false;
  let gatheredAt = 0;

  const addressOf = ({ url }: Product) => products.site.absolute(url);

  /** Leaves out written answers, voice replies, pages of other sites, and pictures made for a page or film. */
  function worthShowing(card: Card): Product[] {
    const kind = kindOf(card, mission.kinds());
    const made = products
      .of(card, kind)
      .filter(({ type, title, url }) => type !== 'text' && !/voice-reply/.test(title + url))
      .filter(({ type, url }) => type !== 'page' || products.site.isOurs(url));
    const wanted = { site: 'page', app: 'page', video: 'video' }[kind as string];
    const hasWanted = made.some(({ type }) => type === wanted);
    return made
      .filter(({ type, title, url }) => !(hasWanted && type === 'image' && isDrawnByMachine(title, url)))
      .map((product) => ({
        ...product,
        back: product.type === 'video' ? card.still : undefined,
        by: nameOf(card, team.of(card.who)),
        at: card.at,
        kind,
      }));
  }

  function all(): Product[] {
    const current = mission
      .cards()
      .flatMap((card) => worthShowing(card).map((product) => ({ ...product, isLive: !hasEnded(card) })));
    const earlier = [...gathered.values()].sort((one, other) => (other.at ?? 0) - (one.at ?? 0));
    const audiences: Product[] = systems
      .all()
      .filter(({ audience }) => audience)
      .map((system) => ofSystem(system, 'audience'));
    const seen = new Set<string>();
    return [...current, ...audiences, ...earlier]
      .filter((product) => {
        const address = addressOf(product);
        const name = product.type === 'page' ? products.pageNames.get(address) : undefined;
        const isDouble = seen.has(address) || (name !== undefined && seen.has(`page ${name}`));
        seen.add(address);
        if (name !== undefined) seen.add(`page ${name}`);
        return !isDouble && !products.isDead(product) && (product.isLive || !pages.isBlank(address));
      })
      .slice(0, MOST_SHOWN);
  }

  async function gather() {
    if (isBusy || Date.now() - gatheredAt < FRESH_MS) return;
    isBusy = true;
    changed();
    const handoffs = await calls.handoffs(WEEK_HOURS, 300).catch(() => []);
    const current = new Set(mission.cards().map(({ id }) => id));
    const byConversation = new Map<string, Handoff>();
    for (const handoff of handoffs.sort((one, other) => other.at - one.at)) {
      const { agent, conversation: id } = handoff;
      if (agent && id && !current.has(handoff.id) && !byConversation.has(id)) byConversation.set(id, handoff);
    }
    const jobs = [...byConversation.values()].slice(0, MOST_JOBS);
    const core = manager();
    if (core && conversation()) jobs.unshift(ownJob(core, conversation()));
    await Promise.all(
      Array.from({ length: WORKERS }, async () => {
        for (let job = jobs.shift(); job; job = jobs.shift()) {
          const card = newCard(job);
          await mission.readFiles(card).catch(() => {}); // if this fails, the results of other agents still show
          for (const product of worthShowing(card)) {
            const address = addressOf(product);
            if (!gathered.has(address)) gathered.set(address, product);
          }
          changed();
        }
      }),
    );
    isBusy = false;
    gatheredAt = Date.now();
    changed();
  }

  return {
    all,
    gather,
    isBusy: () => isBusy,
  };
}

const isDrawnByMachine = (title: string, url: string) =>
  isMachineName(title || (url.split('/').at(-1) ?? ''));

const ownJob = ({ id }: Manager, conversation: string): Handoff => ({
  id: 'core',
  parentRun: '',
  run: '',
  who: id,
  agent: id,
  name: t('title'),
  goal: '',
  state: 'done',
  status: '',
  conversation,
  at: Date.now(),
});
