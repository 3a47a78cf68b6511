// The menu beside the message box, with a search through capabilities and screens.
import { onEnter } from '../../../shared/keys.ts';
import { fill, h, searchInput } from '../../host/index.ts';
import { button } from '../../kits/making/index.ts';
import { sitePages } from '../../site-pages.ts';
import { finder } from '../parts.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { capabilityGrid, offeredTo } from './capabilities.ts';

export function toolsMenu(room: Room, actions: Pick<RoomActions, 'compose' | 'openLibrary'>) {
  const query = searchInput(t('cr_wr_search'), {
    // focused by the browser: the menu's own event comes too late for the first letters
    autofocus: true,
  });
  const list = h('.wr-tools-list');
  const menu = h(
    '.wr-tools',
    { popover: 'auto', ariaLabel: t('tools'), role: 'dialog' },
    query,
    list,
    button(t('cr_wr_library'), openLibrary, { kind: 'plain', icon: 'list', small: true }),
  );
  const toggle = button('', undefined, { kind: 'plain', icon: 'plus', title: t('tools') });
  toggle.popoverTargetElement = menu;
  toggle.ariaHasPopup = 'dialog';

  const pages = () => sitePages.slice(0, 10).filter(({ title }) => finder(query.value)(t(title)));
  const capabilities = () =>
    offeredTo(room.capabilities).filter(({ label, line, request }) =>
      finder(query.value)([t(label), t(line), t(request)].join(' ')),
    );

  function paint() {
    const [screens, asks] = [pages(), capabilities()];
    fill(
      list,
      !!screens.length && [
        h('h3.ns-faint', t('open')),
        h(
          '.ns-row',
          screens.map(({ screen, title }) =>
            button(t(title), () => room.ctx.handoff(screen, undefined), { small: true, kind: 'plain' }),
          ),
        ),
      ],
      !!asks.length && [h('h3.ns-faint', t('cr_wr_ask')), capabilityGrid(asks, ask)],
      !screens.length && !asks.length && h('p.empty', t('cr_wr_no_matches')),
    );
  }

  function ask(request: string) {
    menu.hidePopover();
    actions.compose(request);
  }

  function openLibrary() {
    menu.hidePopover();
    actions.openLibrary('messages');
  }

  query.oninput = paint;
  query.onkeydown = onEnter(() => {
    const [page] = pages();
    const [capability] = capabilities();
    if (page) void room.ctx.handoff(page.screen, undefined);
    else if (capability) ask(t(capability.request));
  });
  menu.addEventListener('beforetoggle', ({ newState }) => {
    if (newState !== 'open') return;
    query.value = '';
    paint();
  });

  return h('.wr-tools-anchor', toggle, menu);
}
