// The sidebar's links above the agents, in the owner's order and without the hidden ones.
import { putBefore, type SidebarLayout } from '../../../../../shared/records/sidebar-layout.ts';
import { dragAs, takeDrops } from '../../../../controls/dragging.ts';
import { sideChanged, sideLayout } from './open-layout.ts';

const LINK = 'text/x-qv-nav';

/** The id of each link's button, by the name under which the link is saved. */
const SIDE_NAV = new Map([
  ['core', 'btn-core'],
  ['team', 'btn-team-live'],
  ['mail', 'btn-mail-entry'],
  ['outreach', 'btn-outreach'],
  ['phone', 'btn-phone'],
  ['social', 'btn-social'],
  ['brain', 'btn-brain'],
]);

export function applyNavLayout() {
  const links = linksInOrder();
  for (const { name, button } of links) {
    if (!button.dataset.nav) makeMovable(button, name);
    button.classList.toggle('side-hidden', sideLayout().nav_hidden.includes(name));
  }
  const buttons = links.map(({ button }) => button);
  // moves the buttons only if their order differs, because moving a button takes the focus away from it
  if (buttons.some((button, index) => button.nextElementSibling !== (buttons[index + 1] ?? null))) {
    buttons[0]?.parentElement?.append(...buttons);
  }
}

/** The links whose feature is available, even those that the owner hid: `hidden` marks only unavailable ones. */
export function shownLinks() {
  return linksInOrder()
    .filter(({ button }) => !button.hidden)
    .map(({ name, button }) => ({ name, label: button.children[1]?.textContent.trim() || name }));
}

function linksInOrder() {
  return sideNavOrder(sideLayout()).flatMap((name) => {
    const button = document.querySelector<HTMLElement>(`.side-links > #${SIDE_NAV.get(name)}`);
    return button ? [{ name, button }] : [];
  });
}

function sideNavOrder({ nav_order }: SidebarLayout): string[] {
  const chosen = nav_order.map(String).filter((name) => SIDE_NAV.has(name));
  return [...new Set([...chosen, ...SIDE_NAV.keys()])];
}

function makeMovable(button: HTMLElement, name: string) {
  button.dataset.nav = name;
  dragAs(button, LINK, name);
  takeDrops(button, LINK, (moved) => {
    if (moved !== name)
      sideChanged((layout) => (layout.nav_order = putBefore(sideNavOrder(layout), moved, name)));
  });
}
