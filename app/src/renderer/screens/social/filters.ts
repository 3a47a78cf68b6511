// The filters of a view: businesses, which can also be added here, and networks.
import { busyButton } from '../../controls/busy-button.ts';
import { keepFields } from '../../controls/kept-fields.ts';
import { iconButton } from '../../controls/icon-button.ts';
import { button } from '../../shared/element.ts';
import { isComposing } from '../../shared/keys.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { formatNumber } from '../../words/figures.ts';
import { h, repaint, type Child } from '../host/index.ts';
import { businessDot, failureText, networkLabel, networkTile } from '../kits/social/index.ts';
import type { Hub } from './hub.ts';
import type { Narrowing } from './views.ts';
import { t } from './words.ts';

const chip = (isPressed: boolean, press: () => void, ...label: Child[]) =>
  h('button.ns-chip', { type: 'button', ariaPressed: String(isPressed), onclick: press }, label);

export function filterBar(hub: Hub) {
  const businesses = h('.hub-chips', { role: 'group', ariaLabel: t('nav_businesses') });
  const networks = h('.hub-chips', { role: 'group', ariaLabel: t('allPlatforms') });
  const adding = addBusiness(hub);
  const businessRow = h('.hub-filter-row', businesses, adding);
  const node = h('.hub-filters', businessRow, networks);
  const whenOthers = whenDifferent();
  const whenOtherNetworks = whenDifferent();

  function businessChips() {
    const { filter, state } = hub;
    const picked = filter.businesses;
    const toggle = (id: string) =>
      hub.narrow({
        businesses: picked.includes(id) ? picked.filter((one) => one !== id) : [...picked, id],
      });
    return [
      chip(!picked.length, () => hub.narrow({ businesses: [] }), t('all')),
      state.businesses.map(({ id, label, color, count }) =>
        chip(
          picked.includes(id),
          () => toggle(id),
          businessDot(color),
          h('bdi', label),
          count !== undefined && h('span.hub-count', formatNumber(count)),
        ),
      ),
    ];
  }

  function networkChips(isSorted: boolean) {
    const { filter, state } = hub;
    return [
      isSorted &&
        chip(
          state.byRating,
          () => hub.sortByRating(!state.byRating),
          t(state.byRating ? 'sortRating' : 'sortRecent'),
        ),
      chip(!filter.platform, () => hub.narrow({ platform: '' }), t('allPlatforms')),
      hub.networks().map((id) => {
        const isChosen = filter.platform === id;
        const made = h(
          'button.hub-network',
          {
            type: 'button',
            ariaPressed: String(isChosen),
            ariaLabel: networkLabel(id),
            onclick: () => hub.narrow({ platform: isChosen ? '' : id }),
          },
          networkTile(id, { size: 26 }),
        );
        return made;
      }),
    ];
  }

  return {
    node,
    show(narrowedBy: readonly Narrowing[]) {
      const { filter, state } = hub;
      businessRow.hidden = !narrowedBy.includes('businesses');
      networks.hidden = !narrowedBy.includes('platform');
      node.hidden = businessRow.hidden && networks.hidden;
      whenOthers([filter.businesses, state.businesses], () => repaint(businesses, businessChips));
      const isSorted = narrowedBy.includes('rating');
      whenOtherNetworks([isSorted, state.byRating, filter.platform, hub.networks()], () =>
        repaint(networks, () => networkChips(isSorted)),
      );
    },
  };
}

/** A button that opens a form for the name of a new business. */
function addBusiness(hub: Hub) {
  const { ctx, calls } = hub;
  const open = iconButton('plus', () => t('header.newBusiness'), show);
  const name = h('input', {
    type: 'text',
    dir: 'auto',
    maxLength: 80,
    placeholder: t('header.businessName'),
    ariaLabel: t('header.businessName'),
  });
  const add = busyButton('', t('add'), save);
  const form = h(
    '.hub-add-business',
    { hidden: true, onkeydown: steer },
    name,
    add,
    button('ghost', t('cancel'), close),
  );

  const kept = keepFields(form, { ...ctx.copyOf('business'), fields: { name } });
  ctx.onLeave(kept.leave);
  open.hidden = kept.isBegun();
  form.hidden = !kept.isBegun();

  function show() {
    open.hidden = true;
    form.hidden = false;
    name.focus();
  }
  function close() {
    kept.end();
    form.hidden = true;
    open.hidden = false;
    name.value = '';
    open.focus();
  }
  function steer(event: KeyboardEvent) {
    if (event.key === 'Escape') {
      event.stopPropagation();
      close();
    }
    if (event.key === 'Enter' && event.target === name && !isComposing(event)) add.click();
  }

  async function save() {
    const wanted = name.value.trim();
    if (!wanted) return;
    try {
      const id = await kept.send(async () => {
        const made = await calls.addBusiness(wanted);
        close();
        return made;
      });
      ctx.toast(t('header.added', { n: wanted }), 'ok');
      const { businesses } = hub.filter;
      await hub.reloadLists();
      if (id && hub.filter.businesses === businesses) hub.narrow({ businesses: [id] }); // unless others were picked
    } catch (failure) {
      ctx.toastFailure(failure, failureText(failure, t('genericError')));
    }
  }

  return h('.hub-adding', open, form);
}
