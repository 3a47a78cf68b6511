// The context menu of a card, or of the empty space between cards.
import { fill, h } from '../../shared/h.ts';
import { walkByArrows } from '../../shared/arrow-keys.ts';
import { focusBack } from '../chrome/focus-back.ts';
import { joinLayers, leaveLayers } from '../chrome/layers.ts';
import { sayName } from '../live-model/agent-words.ts';
import { S } from '../live-model/store.ts';
import { ico } from '../page/icons.ts';
import { TW, wall } from '../team-view/wall-state.ts';
import { RTL } from '../words/language.ts';
import { t } from '../words/words.ts';
import { menuAtPointer } from './menu-at-pointer.ts';
import { menuItems } from './menu-items.ts';

const ENTRY = '.menu-entry';

const CM = { open: false, back: null as Element | null };

const menu = h('.floating-menu.card-menu', { role: 'menu', hidden: true });

export function cmBuild() {
  document.body.append(menu);
  walkByArrows(menu, ENTRY);
  menu.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') cmClose(true);
    else if (!event.key.startsWith('Arrow') && event.key !== 'Home' && event.key !== 'End') return;
    event.preventDefault();
    event.stopPropagation();
  });
  menu.addEventListener('contextmenu', (event) => event.preventDefault());
  const leave = () => cmClose();
  addEventListener(
    'pointerdown',
    ({ target }) => {
      if (!menu.contains(target as Node)) leave();
    },
    { capture: true },
  );
  for (const name of ['resize', 'blur']) addEventListener(name, leave);
  // the menu closes when the wheel is turned, not on `scroll`, which also occurs while a card still glides into view
  wall().main.addEventListener('wheel', leave, { passive: true });
  joinLayers('menu', { isOpen: () => CM.open, close: () => cmClose(true), leave });
}

/** Opens the context menu of an agent's card, or of the empty space between cards if `agentId` is empty. */
export function cmOpen(agentId: string, x: number, y: number) {
  const agent = S.byId.get(agentId);
  if (agentId && !agent) return;
  leaveLayers('menu', 'command-box', 'linking');
  CM.back = TW.cards.get(agentId)?.el ?? document.activeElement;
  const items = menuItems(agentId, { x, y }).map((item) => {
    if (item === 'divider') return h('hr');
    const run = () => {
      cmClose(true);
      item.run();
    };
    return h(
      'button.menu-entry',
      { type: 'button', role: 'menuitem', tabindex: '-1', onclick: run },
      ico(item.icon),
      h('span.menu-words', { dir: 'auto' }, item.label),
    );
  });
  fill(menu, items);
  menu.ariaLabel = agent ? sayName(agent) : t('cm_title');
  menu.hidden = false;
  CM.open = true;
  const room = { width: innerWidth, height: innerHeight, rtl: RTL };
  const place = menuAtPointer({ width: menu.offsetWidth, height: menu.offsetHeight }, { x, y }, room);
  menu.style.translate = `${place.x}px ${place.y}px`;
  menu.querySelector<HTMLElement>(ENTRY)?.focus({ preventScroll: true });
}

function cmClose(giveFocusBack = false) {
  if (!CM.open) return;
  const { back } = CM;
  Object.assign(CM, { open: false, back: null });
  menu.hidden = true;
  fill(menu);
  if (giveFocusBack) focusBack(back);
}
