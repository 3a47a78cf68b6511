import { labelled } from '../../../controls/fields.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, type ScreenContext } from '../../host/index.ts';
import type { Hub, HubView } from '../hub.ts';
import { t } from '../words.ts';
import { contentChat } from './chat.ts';

/** The only business in the filter. If the filter has none or several, the business with the most content. */
function usualBusiness({ filter, state }: Hub): string {
  if (filter.businesses.length === 1) return filter.businesses[0]!;
  const [most] = state.businesses.toSorted((one, other) => (other.count ?? 0) - (one.count ?? 0));
  return most?.id ?? 'default';
}

export function chatView(ctx: ScreenContext, hub: Hub): HubView {
  const chat = contentChat(ctx, hub, {
    business: usualBusiness(hub),
    openItem: hub.openItem,
    changed: hub.reloadLists,
  });
  const select: HTMLSelectElement = h('select', {
    onchange: () => void chat.start(select.value),
    'data-passing': '',
  });
  const choice = labelled(t('details.business'), select);
  const whenOthers = whenDifferent();

  function update() {
    const { businesses } = hub.state;
    whenOthers(hub.businessNames(), () => {
      fill(
        select,
        businesses.map(({ id, label }) => h('option', { value: id }, label)),
      );
      select.value = chat.business();
      choice.hidden = businesses.length < 2;
    });
    chat.update();
  }
  update();
  const head = h('.ns-row.hub-chat-head', h('h2.ns-grow', t('chat.title')), choice);
  return { node: h('.hub-chat-page', head, chat.node), update, refresh: chat.refresh };
}
