// The everyday places above the agents. The owner's arrangement orders and hides them by their ids.
import { iconEl } from '../../../look/icons.ts';
import { $, button, el } from '../../../shared/element.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { businesses } from '../../ground/businesses/index.ts';
import { destinations, onPanel, type DestinationId } from '../../ground/layout/index.ts';
import { runChoice } from './run-choice.ts';
import { shortCount } from './waiting-count.ts';

interface SideLink {
  to: DestinationId;
  icon: string;
  label: WordKey;
  /** Where it isn't that of its destination. */
  id?: string;
  when?: () => boolean;
}

const SIDE_LINKS: SideLink[] = [
  { to: 'btn-all-businesses', icon: 'layers', label: 'biz_title', when: () => businesses.items.length > 1 },
  { to: 'btn-core', icon: 'target', label: 'core_title' },
  { to: 'btn-team-live', icon: 'team', label: 'team_live_title' },
  { to: 'btn-mailbox', icon: 'mail', label: 'mail_short', id: 'btn-mail-entry' },
  { to: 'btn-outreach', icon: 'send', label: 'outreach_title' },
  { to: 'btn-phone', icon: 'phone', label: 'phone_agents_title' },
  { to: 'btn-social', icon: 'globe', label: 'social_title' },
  { to: 'btn-brain', icon: 'sparkle', label: 'brain_title' },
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

/** The owner sees a link to it right now. */
export function isOnSidebar(destination: DestinationId): boolean {
  return SIDE_LINKS.some((link) => link.to === destination && elementOf(link).checkVisibility());
}

/** 0 shows nothing. */
export function showLinkCount(destination: DestinationId, count: number) {
  const link = SIDE_LINKS.find(({ to }) => to === destination);
  if (!link) return;
  elementOf(link).querySelector('.waiting-count')?.remove();
  if (count > 0) elementOf(link).append(el('span', 'waiting-count', shortCount(count)));
}

function makeLink({ to, icon, label, id = to }: SideLink) {
  const link = button('list-row side-link', undefined, () => runChoice(to));
  const words = el('span', 'side-link-label', () => t(label));
  words.dataset.i18n = label;
  link.id = id;
  link.append(iconEl(icon, 16), words);
  return link;
}

function showOffered() {
  for (const link of SIDE_LINKS) {
    elementOf(link).hidden = !destinations.has(link.to) || link.when?.() === false;
  }
}

const elementOf = ({ to, id = to }: SideLink) => $(id);
