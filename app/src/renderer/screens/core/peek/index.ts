// The large view over the stage: one agent's work, one result, or everything that was made.
import { prefersStillness } from '../../../shared/prefers-stillness.ts';
import { h, openAddress, type ScreenContext } from '../../host/index.ts';
import { isChoosing, type Approvals } from '../approvals.ts';
import type { Board } from '../board/index.ts';
import {
  approvalOf,
  hasEnded,
  lineOf,
  nameOf,
  stateOf,
  stateWord,
  type Card,
  type WorkKind,
} from '../board/card.ts';
import type { Mission } from '../board/mission.ts';
import { kindIcon, sceneOf } from '../board/scenes.ts';
import type { PagePictures } from '../results/page-pictures.ts';
import { isShowable, lookOf, typeOfAddress, type Product, type Products } from '../results/products.ts';
import type { SmallViews } from '../results/small-view.ts';
import type { Calls, Manager } from '../routes.ts';
import type { SystemMap } from '../system-map/map.ts';
import type { Systems } from '../system-map/systems.ts';
import { faceOf, type Member, type Team } from '../team.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import { partState } from '../system-map/system.ts';
import { latestWork } from './agents-latest-work.ts';
import { fillWhenDifferent } from './fill-when-different.ts';
import { GROUPS, groupOf, openGallery, type Group } from './gallery.ts';

/** At most one is open. `back` is the one it returns to. */
type Peek = { back?: Peek; pick?: string; isQuiet?: boolean } & (
  | { of: 'card'; card: string }
  | { of: 'agent'; member: Member; isLoading: boolean; failure?: string }
  | { of: 'product'; product: Product }
  | { of: 'gallery'; group?: Group }
  | { of: 'system'; id: string }
);

/** Whom the text box speaks to while an agent is in front. */
export interface Target {
  card: Card | undefined;
  member: Member | undefined;
  name: string;
}

const READ_MS = 2500;
const GROW_MS = 420;
const MOST_PICKS = 7;

interface Parts {
  ctx: ScreenContext;
  /** Lies under the view. */
  stage: HTMLElement;
  calls: Calls;
  mission: Mission;
  team: Team;
  approvals: Approvals;
  board: Board;
  products: Products;
  views: SmallViews;
  pages: PagePictures;
  manager(): Manager | undefined;
  conversation(): string;
  systems: Systems;
  makeMap(id: string, open: (product: Product, from: HTMLElement) => void): SystemMap;
}

interface Events {
  /** It opened, closed, or shows something else. */
  changed(isOpen: boolean): void;
}

export function openPeekView(parts: Parts, { changed }: Events) {
  const { ctx, calls, mission, team, approvals, board, products, views, pages, systems } = parts;
  const { previewPane } = ctx.window;
  const latest = latestWork(calls, mission);
  const gallery = openGallery(parts, () => {
    if (peek?.of === 'gallery') paint();
    changed(Boolean(peek));
  });
  const approvalRow = approvals.rows();
  let peek: Peek | undefined;
  let isReading = false;
  /** Gets the focus back. */
  let opener: HTMLElement | null = null;

  let [head, asks, view, picks, strip] = newPlaces();
  let galleryView: ReturnType<typeof gallery.makeView> | undefined;
  let map: SystemMap | undefined;
  const node = h('section.core-peek', { hidden: true, ariaLabel: t('peekTitle') });

  function open(next: Peek, from?: HTMLElement) {
    const focused = document.activeElement as HTMLElement | null;
    const [isInside, isInStrip] = [node.contains(focused), strip.contains(focused)];
    if (!peek) opener = focused;
    previewPane.detach();
    peek = next;
    [head, asks, view, picks, strip] = newPlaces();
    galleryView = undefined;
    map?.end();
    map = undefined;
    node.replaceChildren(head, asks, picks, view, strip);
    node.hidden = false;
    paint();
    if (from) grow(from);
    void read();
    // whoever writes meanwhile goes on writing
    const current = isInStrip && strip.querySelector<HTMLElement>('[aria-current]');
    if (isInside || parts.stage.contains(focused)) (current || head.querySelector('button'))?.focus();
    changed(true);
  }

  /** Its view grows out of what was pressed. */
  function grow(from: HTMLElement) {
    const [start, end] = [from.getBoundingClientRect(), view.getBoundingClientRect()];
    if (!start.width || !end.width || prefersStillness()) return;
    const x = start.x + start.width / 2 - end.x - end.width / 2;
    const y = start.y + start.height / 2 - end.y - end.height / 2;
    const scale = `scale(${start.width / end.width}, ${start.height / end.height})`;
    view.animate(
      [
        { transform: `translate(${x}px, ${y}px) ${scale}`, opacity: 0.6 },
        { transform: 'none', opacity: 1 },
      ],
      { duration: GROW_MS, easing: 'cubic-bezier(0.2, 0.9, 0.25, 1)' },
    );
  }

  function close() {
    if (!peek) return;
    previewPane.detach();
    const { back } = peek;
    if (back) return open(back);
    peek = undefined;
    map?.end();
    map = undefined;
    const hadFocus = node.contains(document.activeElement);
    node.hidden = true;
    node.replaceChildren();
    team.mark('');
    changed(false);
    if (hadFocus) opener?.focus();
  }

  /** What an agent without a card does, and what a system's record holds; all else comes with the board. */
  async function read() {
    const own = peek;
    if (own?.of === 'system') return systems.load(own.id);
    if (own?.of === 'product' && own.product.system) return systems.load(own.product.system.id);
    if (own?.of !== 'agent' || isReading) return;
    isReading = true;
    try {
      await latest.read(own.member);
      own.failure = undefined;
    } catch (failure) {
      own.failure = ctx.errorText(failure);
    }
    isReading = false;
    own.isLoading = false;
    if (own === peek) paint();
  }

  const asNowRead = (product: Product): Product => ({
    ...product,
    system: systems.of(product.system?.id ?? '') ?? product.system,
  });

  function cardInFront(): Card | undefined {
    if (peek?.of === 'card') {
      const { card } = peek;
      return mission.cards().find(({ id }) => id === card);
    }
    return peek?.of === 'agent' ? latest.of(peek.member.id) : undefined;
  }

  function paint() {
    if (!peek) return;
    if (peek.of === 'gallery') return paintGallery(peek);
    if (peek.of === 'system') return paintSystem(peek);
    const card = cardInFront();
    if (peek.of === 'card' && !card) {
      peek.back = undefined;
      return close();
    }
    const member = peek.of === 'agent' ? peek.member : card && team.of(card.who);
    const kind: WorkKind = card ? board.kindOfCard(card) : 'work';
    const state = card && stateOf(card, approvals.waiting());
    if (node.dataset.state !== (state ?? '')) node.dataset.state = state ?? '';

    const hasPicture = (url: string) => pages.last(products.site.absolute(url)) !== undefined;
    const shown =
      peek.of === 'product'
        ? [asNowRead(peek.product)]
        : card
          ? products.of(card, kind).filter((product) => isShowable(card, product, hasPicture))
          : [];
    const pick = shown.find(({ url }) => url === peek?.pick) ?? shown[0];

    paintHead(peek, { card, member, kind, pick });
    const approval = card && approvalOf(card, approvals.waiting());
    if (!approval || !isChoosing(asks))
      fillWhenDifferent(asks, approval?.id, () => (approval ? approvalRow(approval) : null));
    paintPicks(peek, shown, pick);
    if (pick) showLarge(pick);
    else if (card) showProgress(card, kind);
    else showWho(peek, member);
    paintStrip(peek);
    team.mark(peek.of === 'agent' ? peek.member.id : '');
  }

  interface Front {
    card: Card | undefined;
    member: Member | undefined;
    kind: WorkKind;
    pick: Product | undefined;
  }

  function paintHead(own: Peek, { card, member, kind, pick }: Front) {
    const state = card && stateOf(card, approvals.waiting());
    let name = card ? nameOf(card, member) : (member?.name ?? '');
    let line = card && state ? lineOf(card, state) : '';
    if (own.of === 'product') [name, line] = [products.titleOf(own.product), own.product.by ?? ''];
    if (own.of === 'agent' && !card) line = own.isLoading ? t('peekLoading') : (own.failure ?? t('peekIdle'));
    const conversation = card?.conversation;
    fillWhenDifferent(head, [name, line, state, member?.avatar, pick?.url, conversation], () => {
      const face = own.of === 'product' ? null : member ? faceOf(member, ctx) : kindIcon(kind);
      const address = pick?.type === 'page' ? products.site.absolute(pick.url) : '';
      return [
        backButton(own),
        face,
        h(
          'div.core-who',
          h('strong', { dir: 'auto' }, name),
          h('small', { dir: 'auto', dataset: { state } }, line),
        ),
        address ? act('inBrowser', () => openAddress(address)) : null,
        pick?.type === 'doc'
          ? act('open', () => previewPane.openFile(products.site.path(pick.url), pick.title))
          : null,
        own.of === 'product' || !member ? null : act('openAgent', () => openWorkLog(card, member)),
      ];
    });
  }

  const act = (key: 'inBrowser' | 'open' | 'openAgent', onclick: () => unknown) =>
    h('button', { type: 'button', dataset: { act: key }, onclick }, t(key));

  function backButton({ back }: Peek) {
    const word = back?.of === 'gallery' ? 'gallery' : mission.cards().length ? 'backTeam' : 'title';
    return h('button.ghost.core-back', { type: 'button', dataset: { act: 'back' }, onclick: close }, t(word));
  }

  async function openWorkLog(card: Card | undefined, member: Member) {
    try {
      await ctx.window.selectAgent(card?.agent || member.id, card?.conversation);
    } catch (failure) {
      ctx.toast(ctx.errorText(failure), 'error');
    }
  }

  function paintPicks(own: Peek, shown: Product[], pick: Product | undefined) {
    const offered = shown.length > 1 ? shown.slice(0, MOST_PICKS) : [];
    const names = offered.map((product) => products.titleOf(product));
    fillWhenDifferent(picks, [names, pick?.url], () =>
      offered.map((product, at) =>
        h(
          'button.ghost',
          {
            type: 'button',
            dir: 'auto',
            ariaPressed: String(product === pick),
            onclick() {
              own.pick = product.url;
              paint();
            },
          },
          names[at],
        ),
      ),
    );
  }

  function showLarge(product: Product) {
    const { type, url, title, text = '' } = product;
    const isNew = fillWhenDifferent(view, ['large', lookOf(product)], () => {
      previewPane.detach();
      view.dataset.url = url;
      const own = views.ofSystem(product, false);
      if (own) return own;
      const source = views.source(url);
      if (type === 'image') return h('img.core-large', { alt: products.titleOf(product), src: source });
      if (type === 'video')
        return h('video.core-large', { src: source, controls: true, autoplay: true, playsInline: true });
      if (type === 'doc') return previewPane.docView(products.site.path(url), { title });
      if (type === 'text') return views.paper(text);
      const last = pages.last(products.site.absolute(url));
      return [last ? h('img.core-large', { alt: '', src: last }) : null, previewPane.loader()];
    });
    if (!isNew || type !== 'page') return;
    const place = view;
    // once it has grown to its size
    ctx.later(GROW_MS + 20, async () => {
      const isWanted = () => place.isConnected && place.dataset.url === url;
      if (!isWanted() || (await previewPane.attach(place, products.site.absolute(url))) || !isWanted())
        return;
      place.querySelector('.preview-loading')?.remove();
      if (!place.childElementCount) place.append(h('p.empty', t('noPage')));
    });
  }

  function showProgress(card: Card, kind: WorkKind) {
    const isOpen = !hasEnded(card);
    const last = card.steps.slice(-4);
    const steps = last.map(({ text, count }) => (count > 1 ? `${text} × ${count}` : text));
    const note = isOpen
      ? t('peekSoon')
      : card.state === 'done' && card.read.isAnswerRead
        ? t('peekNothing')
        : '';
    fillWhenDifferent(view, ['progress', card.id, card.goal, note, steps, card.state], () =>
      h(
        'div.core-progress',
        h('p', { dir: 'auto' }, plain(card.goal).slice(0, 150)),
        note ? h('p.muted', note) : null,
        sceneOf(kind),
        h(
          'ol',
          steps.map((step, at) =>
            h('li', { dir: 'auto', class: isOpen && at === steps.length - 1 && 'now' }, step),
          ),
        ),
      ),
    );
  }

  /** From the first moment: who this is, and what can be asked. */
  function showWho(own: Peek, member: Member | undefined) {
    if (own.of !== 'agent' || !member) return;
    const words = own.isLoading ? t('peekLoading') : (own.failure ?? t('peekAsk'));
    fillWhenDifferent(view, ['who', member.id, words], () =>
      h(
        'div.core-progress',
        faceOf(member, ctx),
        h('strong', { dir: 'auto' }, member.name),
        h('p.muted', { dir: 'auto' }, member.part || member.role),
        h('p', { role: 'status' }, own.isLoading ? h('span.spinner') : null, words),
      ),
    );
  }

  function paintStrip(own: Peek) {
    const cards = own.of === 'product' ? [] : mission.cards();
    const shown = cards.length > 1 ? cards : [];
    const waiting = approvals.waiting();
    const facts = shown.map((card) => [card.id, stateOf(card, waiting), nameOf(card, team.of(card.who))]);
    fillWhenDifferent(strip, [facts, own.of === 'card' && own.card], () =>
      shown.map((card) => {
        const member = team.of(card.who);
        const state = stateOf(card, waiting);
        return h(
          'button.ghost',
          {
            type: 'button',
            title: plain(card.goal),
            dataset: { state },
            ariaLabel: `${nameOf(card, member)}. ${stateWord(state)}`,
            ariaCurrent: own.of === 'card' && own.card === card.id ? 'true' : undefined,
            onclick: () => openCard(card),
          },
          member ? faceOf(member, ctx) : kindIcon(board.kindOfCard(card)),
          h('span', { dir: 'auto' }, nameOf(card, member)),
        );
      }),
    );
  }

  function paintGallery(own: Peek & { of: 'gallery' }) {
    const made = gallery.all();
    const groups = GROUPS.filter((group) => made.some((product) => groupOf(product) === group));
    if (own.group && !groups.includes(own.group)) own.group = undefined;
    const counts = groups.map((group) => made.filter((product) => groupOf(product) === group).length);
    const line = gallery.isBusy() ? t('gathering') : String(made.length);
    fillWhenDifferent(head, ['gallery', line, mission.cards().length > 0], () => [
      backButton(own),
      h('div.core-who', h('strong', t('gallery')), h('small', { role: 'status' }, line)),
    ]);
    const choice = (group: Group | undefined, count: number) =>
      h(
        'button.ghost',
        {
          type: 'button',
          ariaPressed: String(own.group === group),
          onclick() {
            own.group = group;
            paint();
            view.scrollTop = 0;
          },
        },
        t(group ? `g_${group}` : 'g_all'),
        ' ',
        h('small', [count]),
      );
    fillWhenDifferent(picks, [groups, counts, own.group], () =>
      groups.length > 1
        ? [choice(undefined, made.length), ...groups.map((group, at) => choice(group, counts[at]!))]
        : null,
    );
    if (!galleryView) {
      galleryView = gallery.makeView((product, from) => open({ of: 'product', product, back: own }, from));
      view.replaceChildren(galleryView.node);
    }
    galleryView.paint(made, own.group);
  }

  function paintSystem(own: Peek & { of: 'system' }) {
    const list = systems.list();
    const system = systems.of(own.id);
    const name = system?.name || list.find(({ id }) => id === own.id)?.name || t('system');
    const isBuilding = system?.parts.some((part) => partState(part) === 'working');
    fillWhenDifferent(head, ['system', name, isBuilding, list, mission.cards().length > 0], () => {
      const choice = h(
        'select',
        { ariaLabel: t('system') },
        list.map((row) => h('option', { value: row.id }, row.name || t('system'))),
      );
      choice.value = own.id;
      choice.onchange = () => open({ of: 'system', id: choice.value });
      return [
        backButton(own),
        h(
          'div.core-who',
          h('strong', { dir: 'auto' }, name),
          h('small', { role: 'status' }, t(isBuilding ? 'sysBuilding' : 'sysJoined')),
        ),
        list.length > 1 ? choice : null,
      ];
    });
    if (!map) {
      map = parts.makeMap(own.id, (product, from) => open({ of: 'product', product, back: own }, from));
      view.replaceChildren(map.node);
    }
    map.paint();
  }

  function openSystem(id = systems.current() || systems.list()[0]?.id, from?: HTMLElement) {
    if (id) open({ of: 'system', id }, from);
  }

  function openCard(card: Card, from = board.viewOf(card)) {
    open({ of: 'card', card: card.id }, peek ? undefined : from);
  }

  ctx.every(READ_MS, read, { whileHidden: true });

  return {
    node,
    paint,
    close,
    openCard,
    isOpen: () => peek !== undefined,
    /** Without a way back, for a conversation that is left. */
    leave() {
      if (peek) peek.back = undefined;
      close();
    },
    watch(member: Member, from: HTMLElement) {
      const cards = mission.cards().filter(({ who }) => who === member.id);
      const card = cards.find((one) => !hasEnded(one)) ?? cards.at(-1);
      if (card) openCard(card, from);
      else open({ of: 'agent', member, isLoading: !latest.of(member.id) }, from);
    },
    /** A link of the conversation or of a written answer opens here, never in a window of its own. */
    openLink(address: string, from: HTMLElement) {
      if (!/^(https?:|\/)/.test(address)) return;
      const product: Product = { url: address, title: '', type: typeOfAddress(address) };
      open({ of: 'product', product, back: peek?.of === 'product' ? peek.back : peek }, from);
    },
    toggleGallery(from: HTMLElement) {
      if (peek?.of === 'gallery') return close();
      gallery.forgetBlank();
      open({ of: 'gallery' }, from);
      void gallery.gather();
    },
    openSystem,
    toggleSystem: (from: HTMLElement) => (peek?.of === 'system' ? close() : openSystem(undefined, from)),
    shows: (what: Peek['of']) => peek?.of === what,
    openProduct: (product: Product, from?: HTMLElement) => open({ of: 'product', product, back: peek }, from),
    made: () => gallery.all().length,
    isBlank: gallery.isBlank,
    target(): Target | undefined {
      if (!peek || peek.isQuiet || (peek.of !== 'card' && peek.of !== 'agent')) return undefined;
      const card = cardInFront();
      const member = peek.of === 'agent' ? peek.member : card && team.of(card.who);
      const name = member?.name ?? (card ? nameOf(card, undefined) : '');
      return name ? { card, member, name } : undefined;
    },
    /** The text box speaks to the manager again. */
    hushTarget() {
      if (peek) peek.isQuiet = true;
      changed(true);
    },
    /** To the card before or after; nothing past the ends. */
    step(by: 1 | -1): boolean {
      if (peek?.of !== 'card') return false;
      const { card } = peek;
      const cards = mission.cards();
      const next = cards[cards.findIndex(({ id }) => id === card) + by];
      if (next) openCard(next);
      return true;
    },
  };
}

const newPlaces = () =>
  [
    h('header.core-peek-head'),
    h('div.core-peek-asks'),
    h('div.core-peek-view'),
    h('div.core-picks'),
    h('nav.core-strip', { ariaLabel: t('boardTitle') }),
  ] as const;
