// The slides of a carousel in their order, which is changed by dragging or with buttons.
import { isAsShown } from '../../../controls/as-shown.ts';
import { dragAs, takeDrops } from '../../../controls/dragging.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { nameControl } from '../../../shared/localized-nodes.ts';
import { t as tOfWindow } from '../../../words/lookup.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { iconEl } from '../../../look/icons.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { h } from '../../host/index.ts';
import { backChevron, failureText, forwardChevron } from '../../kits/social/index.ts';
import type { ItemDetail, Version } from '../records.ts';
import { derive } from '../review/derive.ts';
import type { Review } from '../review/model.ts';
import { t } from '../words.ts';
import { moved, slideIds } from './slide-order.ts';

const SLIDE = 'application/x-qv-slide';
const ACCEPT = 'image/jpeg,image/png,image/webp,video/mp4,video/quicktime';

export function carouselStrip(review: Review, addFiles: (files: File[]) => unknown) {
  const { ctx, hub } = review;
  /** The order that the owner has given the slides, until the platform returns the slides in this order. */
  let wanted: string[] | undefined;
  let readBefore: ItemDetail | undefined;
  let isSaving = false;
  let most = 0;
  let isBusy = false;

  const count = h('span.ns-faint');
  const addButton = h('button', { type: 'button', onclick: choose }, iconEl('image', 15), t('slides.add'));
  const none = h('p.muted', t('slides.empty'));
  const list = h('ol.hub-slides');
  const note = h('p.ns-faint', { role: 'status' });
  const refused = h('p.failure', { role: 'alert' });
  const head = h('.ns-row', h('h3', t('slides.title')), count, addButton);
  const node = h('section.review-slides', { ariaLabel: t('slides.title') }, head, none, list, refused, note);
  const rows = liveRows<Version>(list, slideRow, addButton);

  function order() {
    const { detail } = review.state;
    if (!isSaving && detail !== readBefore) wanted = undefined;
    return wanted ?? slideIds(detail!.item.slides, review.derived().ready);
  }

  async function choose() {
    await addFiles(await ctx.chooseFiles({ accept: ACCEPT, multiple: true }));
  }

  function step(id: string, by: number) {
    const from = order().indexOf(id);
    const to = from + by;
    if (to >= 0 && to < order().length) void save(moved(order(), from, to));
  }

  /** Whether the slides are still as shown. Check this before saving, or slides that others have added are lost. */
  function isAsSeen(seen: string[]) {
    let now = review.state.detail!;
    return isAsShown(list, {
      seen,
      async read() {
        now = await hub.calls.item(review.id);
        return slideIds(now.item.slides, derive(now, review.chosen).ready);
      },
      show() {
        wanted = undefined;
        review.state.detail = now;
        review.draw();
      },
    });
  }

  /** Saves the order of the slides, one save at a time. The latest order is saved last. */
  async function save(next: string[]) {
    const seen = order();
    const isUnderWay = isSaving;
    isSaving = true;
    wanted = next;
    note.textContent = refused.textContent = '';
    draw();
    if (isUnderWay) return;
    try {
      if (!(await isAsSeen(seen))) {
        refused.textContent = tOfWindow('seen_changed');
        return;
      }
      for (let sent: string[] | undefined; wanted && sent !== wanted;) {
        sent = wanted;
        await hub.calls.saveSlides(review.id, sent);
        readBefore = review.state.detail;
        if (sent === wanted) await review.saved(); // `wanted` may change during this call
      }
      note.textContent = t('slides.saved');
    } catch (failure) {
      wanted = undefined;
      sayFailed(refused, failure, failureText(failure, t('genericError')));
    } finally {
      isSaving = false;
      if (!ctx.signal.aborted) draw();
    }
  }

  function slideRow({ id }: Version) {
    const picture = h('img', { alt: '', loading: 'lazy', draggable: false });
    const place = h('span.hub-slide-place', { 'data-row-name': '' });
    const show = h(
      'button.hub-slide',
      { type: 'button', onclick: () => review.showVersion(id) },
      picture,
      place,
    );
    const act = (icon: HTMLElement, name: () => string, work: () => unknown) =>
      nameControl(h('button.ghost.tiny-btn', { type: 'button', onclick: work }, icon), name);
    const earlier = act(
      backChevron(14),
      () => t('slides.earlier'),
      () => step(id, -1),
    );
    const later = act(
      forwardChevron(14),
      () => t('slides.later'),
      () => step(id, 1),
    );
    const remove = act(
      iconEl('close', 14),
      () => t('remove'),
      () => save(order().filter((one) => one !== id)),
    );
    const row = h('li', show, h('.hub-slide-acts', earlier, remove, later));
    dragAs(row, SLIDE, id);
    takeDrops(row, SLIDE, (dragged) => {
      const [from, to] = [order().indexOf(dragged), order().indexOf(id)];
      if (from >= 0 && from !== to) void save(moved(order(), from, to));
    });
    const when = whenDifferent();
    return {
      row,
      update({ poster, media }: Version) {
        const [at, all] = [order().indexOf(id), order().length];
        const isShown = review.derived().version?.id === id;
        when([poster, media, at, all, isShown], () => {
          const address = ctx.media(poster || media);
          if (picture.src !== address) picture.src = address;
          place.textContent = String(at + 1);
          show.ariaLabel = t('slides.slide', { n: at + 1 });
          show.ariaPressed = String(isShown);
          earlier.disabled = at === 0;
          later.disabled = at === all - 1;
          remove.disabled = all === 1; // the last slide must stay: an empty order would mean all slides
        });
      },
    };
  }

  function draw() {
    if (review.state.detail?.item.kind !== 'carousel') return;
    const { ready } = review.derived();
    const slides = order().flatMap((id) => ready.find((version) => version.id === id) ?? []);
    rows.show(slides);
    count.textContent = t('slides.count', { n: slides.length, max: most });
    addButton.disabled = isBusy || slides.length >= most;
    none.hidden = slides.length > 0;
  }

  return {
    node,
    update(isUploading: boolean, max: number) {
      isBusy = isUploading;
      most = max;
      draw();
    },
  };
}
