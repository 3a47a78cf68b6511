// The links to everyday places above the agents. The owner's arrangement of the sidebar is stored with the ids of these
// links, so don't change the ids.
import { commandOf } from '../../../commands.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button, el } from '../../../shared/element.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { businesses } from '../../ground/businesses/index.ts';
import { destinations, onPanel, type DestinationId } from '../../ground/layout/index.ts';
import { runChoice } from './run-choice.ts';
import { shortCount } from './waiting-count.ts';

interface SideLink {
  to: DestinationId;
  /** `id` and `label` are set only if they differ from those of the destination. */
  id?: string;
  label?: WordKey;
  when?: () => boolean;
}

const SIDE_LINKS: SideLink[] = [
  { to: 'btn-all-businesses', when: () => businesses.items.length > 1 },
  { to: 'btn-core' },
  { to: 'btn-team-live' },
  { to: 'btn-mailbox', id: 'btn-mail-entry', label: 'mail_short' },
  { to: 'btn-outreach' },
  { to: 'btn-phone' },
  { to: 'btn-social' },
  { to: 'btn-brain' },
];

export function startSideLinks() {
  $('side-links').append(...SIDE_LINKS.map(makeLink));
  showOffered();
  destinations.onOffered(showOffered);
  window.addEventListener('desktop-businesses-painted', showOffered);
  onPanel((titleKey) => {
    $('btn-mail-entry').classList.toggle('active', titleKey === 'mailbox_title');
    $('btn-all-businesses').classList.toggle('active', titleKey === 'biz_title');
  });
}

/** Whether the sidebar currently shows a link to this place. */
export function isOnSidebar(destination: DestinationId): boolean {
  return SIDE_LINKS.some((link) => link.to === destination && elementOf(link).checkVisibility());
}

/** Shows a number at a sidebar link; 0 removes it. */
export function showLinkCount(destination: DestinationId, count: number) {
  const link = SIDE_LINKS.find(({ to }) => to === destination);
  if (!link) return;
  elementOf(link).querySelector('.waiting-count')?.remove();
  if (count > 0) elementOf(link).append(el('span', 'waiting-count', shortCount(count)));
}

function makeLink({ to, id = to, label = commandOf(to).label }: SideLink) {
  const link = button('list-row side-link', undefined, () => runChoice(to));
  const words = el('span', 'side-link-label', () => t(label));
  words.dataset.i18n = label;
  link.id = id;
  link.append(iconEl(commandOf(to).icon, 16), words);
  return link;
}

function showOffered() {
  for (const link of SIDE_LINKS) {
    elementOf(link).hidden = !destinations.has(link.to) || link.when?.() === false;
  }
}

const elementOf = ({ to, id = to }: SideLink) => $(id);
