// The results of an agent's work, with their names. The kind of result that the owner asked for comes first.
import { isDoc } from '../../../../shared/document-blocks.ts';
import { decoded } from '../../../../shared/web-address.ts';
import { hasEnded, kindWord, type Card, type WorkKind } from '../board/card.ts';
import type { BusinessSystem, SystemViewKind } from '../system-map/system.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import { isAppBuilder, isAppEditor, isSound, kindOfAddress, type SiteAddresses } from './addresses.ts';

type ProductType = 'image' | 'video' | 'page' | 'doc' | 'text' | 'reel' | SystemViewKind;

export interface Product {
  url: string;
  title: string;
  type: ProductType;
  /** The text, if the result is a written answer. */
  text?: string;
  /** The pictures of a reel, which is several pictures shown as one result. */
  reel?: string[];
  /** The business system (its page, posts and phone agent), if the result is part of such a system's record. */
  system?: BusinessSystem;
  /** Address of the picture that shows until a film plays. */
  poster?: string;
  /** What the agent was asked for. */
  goal?: string;
  /** The agent's name. This field and those below are only for the gallery. */
  by?: string;
  at?: number;
  isLive?: boolean;
  kind?: WorkKind;
}

/** Changes when a result must be drawn again: a business system's posts, say, may change at the same address. */
export const redrawKey = ({ url, text, system, type }: Product) => [
  url,
  text?.length,
  system && shownOf(system, type),
];

function shownOf({ name, posts, phone, whatsapp, audience }: BusinessSystem, type: ProductType) {
  if (type === 'posts') return posts;
  return type === 'call' ? [name, { ...phone, calls: 0 }, whatsapp?.isReady, whatsapp?.number] : audience;
}

const WANTED: Partial<Record<WorkKind, ProductType>> = {
  site: 'page',
  app: 'page',
  video: 'video',
  image: 'image',
  mail: 'doc',
  document: 'doc',
  research: 'doc',
};
const ORDER: Record<ProductType, number> = {
  posts: -1,
  call: -1,
  audience: -1,
  reel: 0,
  video: 1,
  image: 2,
  page: 3,
  doc: 4,
  text: 6,
};

export const typeOfAddress = (url: string): ProductType => {
  const kind = kindOfAddress(url);
  return kind === 'page' && isDoc(url) ? 'doc' : kind;
};

const withoutSlash = (url: string) => url.replace(/\/$/, '');

export type Products = ReturnType<typeof openProducts>;

/** Turns a part of a business system's record, such as its posts, into a result, so that it can be shown like one. */
export function ofSystem(system: BusinessSystem, type: SystemViewKind): Product {
  const { id, name, phone, createdAt } = system;
  const title = {
    posts: t('sysPosts'),
    call: phone?.name ? t('sysPhoneName', { name: phone.name }) : t('sysPhone'),
    audience: t('audTitle'),
  }[type];
  return { url: `${type}:${id}`, title, type, system, by: name, at: createdAt, kind: 'document' };
}

/** `systems` are the records of business systems read so far. */
export function openProducts(site: SiteAddresses, systems: ReadonlyMap<string, BusinessSystem> = new Map()) {
  /** Addresses that failed to load. */
  const dead = new Set<string>();
  /** The titles of pages, by address. */
  const pageNames = new Map<string, string>();

  function of(card: Card, kind: WorkKind): Product[] {
    const found = new Map<string, Product>();
    for (const { url, title } of card.made) {
      const address = withoutSlash(site.absolute(url));
      if (!dead.has(url) && !found.has(address))
        found.set(address, { url, title, type: typeOfAddress(url), goal: card.goal });
    }
    const products = [...found.values()];
    if (card.answer)
      products.push({
        url: `text:${card.id}`,
        title: t('workAnswer'),
        type: 'text',
        text: card.answer,
        goal: card.goal,
      });
    const own = inRecord(card, kind);
    if (own) products.push(own);
    const rank = ({ url, type }: Product) => {
      if (ORDER[type] < 0) return ORDER[type];
      if (type === 'page' && !site.isOurs(url)) return 9; // a page of another site, which the agent only read
      if (isAppEditor(url)) return 8;
      return type === WANTED[kind] ? 0 : ORDER[type];
    };
    return products.sort((one, other) => rank(one) - rank(other));
  }

  /** The result of work on posts or on a phone agent. It is no file, but a part of the business system's record. */
  function inRecord({ id }: Card, kind: WorkKind): Product | undefined {
    if (kind !== 'social' && kind !== 'phone') return undefined;
    const system = [...systems.values()].find(({ parts }) => parts.some(({ handoff }) => handoff === id));
    if (kind === 'social') return system?.posts.length ? ofSystem(system, 'posts') : undefined;
    return system?.phone?.name ? ofSystem(system, 'call') : undefined;
  }

  /** A short name for an address: that of its file, or of its site. */
  function label(address: string): string {
    const [isNamed, url] = address.startsWith('/') ? [true, site.origin + address] : [false, address];
    let read: URL;
    try {
      read = new URL(url);
    } catch {
      return t('open');
    }
    if (isAppBuilder(read.pathname)) return t('k_app_open');
    const file = decoded(read.pathname.split('/').at(-1) ?? '');
    if (/[.][a-z\d]{2,5}$/i.test(file) || isNamed || site.isOurs(address)) return file || read.hostname;
    return read.hostname.replace(/^www[.]/, '');
  }

  function titleOf({ url, title, type, goal = '' }: Product): string {
    const written = title || label(url);
    if (type === 'page') return pageNames.get(site.absolute(url)) ?? written;
    if (type === 'text' || ORDER[type] < 0) return written;
    const name = written.replace(/[.][a-z\d]{2,5}$/i, '');
    const isMachines = /^(genimg|agent_code_|[\da-f]{12,}|image[-_]?\d+$)/i.test(name);
    if (!isMachines) return name.replace(/[-_]+/g, ' ').trim();
    return plain(goal).slice(0, 60) || kindWord(type === 'image' || type === 'video' ? type : 'document');
  }

  return {
    of,
    titleOf,
    isDead: ({ url }: Product) => dead.has(url),
    died: (url: string) => void dead.add(url),
    pageNames,
    site,
  };
}

/** The result that a card's tile shows. */
export function onTile(card: Card, kind: WorkKind, products: Product[]): Product | undefined {
  const [first] = products;
  if (!first) return undefined;
  const posted =
    first.system && first.type === 'posts' ? first.system.posts.flatMap(({ image }) => image || []) : [];
  if (posted.length) {
    const reel = posted.slice(0, 3);
    return { ...first, url: `reel:${reel.join(' ')}`, type: 'reel', reel };
  }
  const pictures = products.filter(({ type }) => type === 'image').map(({ url }) => url);
  if (kind === 'video' && first.type === 'image' && pictures.length > 1) {
    const reel = pictures.slice(0, 5);
    return { ...first, url: `reel:${reel.join(' ')}`, type: 'reel', reel };
  }
  if (first.type !== 'video') return first;
  return { ...first, poster: (kind === 'video' && pictures[0]) || card.still || undefined };
}

/** Whether a result can be shown: an app that is still being built has no page to show yet. */
export const isShowable = (card: Card, product: Product, hasPicture: (url: string) => boolean) =>
  hasEnded(card) || !isAppBuilder(product.url) || hasPicture(product.url);

export const isSoundProduct = ({ title, url }: Product) => isSound({ title, url });
