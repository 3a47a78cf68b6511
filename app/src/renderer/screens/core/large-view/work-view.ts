// The large view of an agent's work or of one result: the result, else the progress, and what waits for the owner.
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
import { kindIcon, drawingOfWork } from '../board/work-drawings.ts';
import type { PagePictures } from '../results/page-pictures.ts';
import { isShowable, redrawKey, type Product, type Products } from '../results/products.ts';
import type { SmallViews } from '../results/small-view.ts';
import type { Systems } from '../system-map/systems.ts';
import type { Member } from '../member.ts';
import { faceOf, type Team } from '../team.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import { fillWhenDifferent } from './fill-when-different.ts';
import { backButton, type Filling, type Frame } from './frame.ts';
import type { LargeView } from './open-view.ts';

export const GROW_MS = 420;
const MOST_PICKS = 7;

export interface WorkParts {
  ctx: ScreenContext;
  mission: Mission;
  team: Team;
  approvals: Approvals;
  board: Board;
  products: Products;
  views: SmallViews;
  pages: PagePictures;
  systems: Systems;
}

type OfWork = LargeView & { of: 'card' | 'agent' | 'product' };

/** `cardNow` returns the shown work as it was last read. */
export function workView(
  parts: WorkParts,
  own: OfWork,
  cardNow: () => Card | undefined,
  frame: Frame,
): Filling {
  const { head, asks, picks, view, strip } = frame;
  const { ctx, mission, team, approvals, board, products, views, pages, systems } = parts;
  const { previewPane } = ctx.window;
  const approvalRow = approvals.rows();

  function paint() {
    const card = cardNow();
    const member = own.of === 'agent' ? own.member : card && team.of(card.who);
    const kind: WorkKind = card ? board.kindOfCard(card) : 'work';
    const state = card && stateOf(card, approvals.waiting());
    if (view.dataset.state !== (state ?? '')) view.dataset.state = state ?? '';
    const results = resultsOf(card, kind);
    const pick = results.find(({ url }) => url === own.pick) ?? results[0];

    paintHead(card, member, kind, pick);
    const approval = card && approvalOf(card, approvals.waiting());
    if (!approval || !isChoosing(asks))
      fillWhenDifferent(asks, approval?.id, () => (approval ? approvalRow(approval) : null));
    paintPicks(results, pick);
    if (pick) showLarge(pick);
    else if (card) showProgress(card, kind);
    else if (own.of === 'agent') showWho(own);
    if (own.of !== 'product') paintStrip();
  }

  function resultsOf(card: Card | undefined, kind: WorkKind): Product[] {
    if (own.of === 'product') {
      const { product } = own;
      return [{ ...product, system: systems.of(product.system?.id ?? '') ?? product.system }];
    }
    const hasPicture = (url: string) => pages.last(products.site.absolute(url)) !== undefined;
    return card ? products.of(card, kind).filter((product) => isShowable(card, product, hasPicture)) : [];
  }

  function paintHead(card: Card | undefined, member: Member | undefined, kind: WorkKind, pick?: Product) {
    const state = card && stateOf(card, approvals.waiting());
    let name = card ? nameOf(card, member) : (member?.name ?? '');
    let line = card && state ? lineOf(card, state) : '';
    if (own.of === 'product') [name, line] = [products.titleOf(own.product), own.product.by ?? ''];
    if (own.of === 'agent' && !card) line = own.isLoading ? t('peekLoading') : (own.failure ?? t('peekIdle'));
    const conversation = card?.conversation;
    const facts = [name, line, state, member?.avatar, pick?.url, conversation, frame.backWord()];
    fillWhenDifferent(head, facts, () => {
      const face = own.of === 'product' ? null : member ? faceOf(member, ctx) : kindIcon(kind);
      const address = pick?.type === 'page' ? products.site.absolute(pick.url) : '';
      return [
        backButton(frame),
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

  async function openWorkLog(card: Card | undefined, member: Member) {
    try {
      await ctx.window.selectAgent(card?.agent || member.id, card?.conversation);
    } catch (failure) {
      ctx.toastFailure(failure);
    }
  }

  function paintPicks(results: Product[], pick: Product | undefined) {
    const offered = results.length > 1 ? results.slice(0, MOST_PICKS) : [];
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
              frame.repaint();
            },
          },
          names[at],
        ),
      ),
    );
  }

  function showLarge(product: Product) {
    const { type, url, title, text = '' } = product;
    const isNew = fillWhenDifferent(view, ['large', redrawKey(product)], () => {
      previewPane.detach();
      view.dataset.url = url;
      const recorded = views.ofSystem(product, false);
      if (recorded) return recorded;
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
    // wait until the view has grown to its full size
    ctx.later(GROW_MS + 20, async () => {
      const isWanted = () => view.isConnected && view.dataset.url === url;
      if (!isWanted() || (await previewPane.attach(view, products.site.absolute(url))) || !isWanted()) return;
      view.querySelector('.preview-loading')?.remove();
      if (!view.childElementCount) view.append(h('p.empty', t('noPage')));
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
        drawingOfWork(kind),
        h(
          'ol',
          steps.map((step, at) =>
            h('li', { dir: 'auto', class: isOpen && at === steps.length - 1 && 'now' }, step),
          ),
        ),
      ),
    );
  }

  /** Shown while there is no work to show: who the agent is, and whether to wait, what failed or what to do. */
  function showWho({ member, isLoading, failure }: LargeView & { of: 'agent' }) {
    const words = isLoading ? t('peekLoading') : (failure ?? t('peekAsk'));
    fillWhenDifferent(view, ['who', member.id, words], () =>
      h(
        'div.core-progress',
        faceOf(member, ctx),
        h('strong', { dir: 'auto' }, member.name),
        h('p.muted', { dir: 'auto' }, member.part || member.role),
        h('p', { role: 'status' }, isLoading ? h('span.spinner') : null, words),
      ),
    );
  }

  /** The strip of all cards on the board, to switch between them. */
  function paintStrip() {
    const cards = mission.cards();
    const shown = cards.length > 1 ? cards : [];
    const waiting = approvals.waiting();
    const facts = shown.map((card) => [card.id, stateOf(card, waiting), nameOf(card, team.of(card.who))]);
    fillWhenDifferent(strip, [facts], () =>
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
            onclick: () => frame.open({ of: 'card', card: card.id }),
          },
          member ? faceOf(member, ctx) : kindIcon(board.kindOfCard(card)),
          h('span', { dir: 'auto' }, nameOf(card, member)),
        );
      }),
    );
  }

  return { paint };
}
