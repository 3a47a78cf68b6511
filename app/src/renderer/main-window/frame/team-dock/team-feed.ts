// The activity feed at the top of the chat column. It comes from the live team's page, which shows the same events.
import type { TeamFeed } from '../../../../shared/records/team.ts';
import { keepWork } from '../../../controls/stored-work.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { t } from '../../../words/lookup.ts';
import { makeGrip, onLayoutReset, setSize } from '../../ground/layout/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { feedRow } from './feed-row.ts';

const OPEN_KEY = 'qv.team.feedOpen';
const LIST_MIN = 90;
const LEFT_FOR_CHAT = 220;

let built: ReturnType<typeof buildPanel> | undefined;

export function startTeamFeed() {
  qv2.onTeamFeed((feed) => {
    paint(feed);
    // the live team's page stores its drafts, and a sign-out deletes them; `keepWork` only makes the sign-out ask first
    keepWork('team', { name: 'team_live_title', value: feed.hasDrafts || undefined });
  });
  // a new language or business reloads the live team's page, which then sends a new feed
  window.addEventListener('desktop-language-change', forget);
  onPlace('business', forget);
}

function paint(feed: Partial<TeamFeed>) {
  const { panel, title, count, list } = (built ??= buildPanel());
  const items = Array.isArray(feed.items) ? feed.items : [];
  const live = items.filter(({ st }) => st === 'live').length;
  panel.classList.add('ready');
  panel.classList.toggle('active', live > 0);
  title.textContent = feed.title ?? '';
  count.textContent = live ? String(live) : '';
  const { scrollTop } = list;
  replaceRows(list, items.length ? items.map(feedRow) : [el('p', 'empty', feed.empty ?? '')], 'key');
  list.scrollTop = scrollTop;
}

function forget() {
  built?.panel.classList.remove('ready');
  built?.list.replaceChildren();
}

function buildPanel() {
  const panel = Object.assign(el('section', 'team-feed'), { id: 'team-feed' });
  const title = el('span', 'team-feed-title');
  const count = el('span', 'team-feed-count');
  const list = Object.assign(el('div', 'team-feed-list'), { role: 'list', ariaLabelledByElements: [title] });
  const head = button('ghost team-feed-head', undefined, () => setOpen(head.ariaExpanded !== 'true'));
  head.append(el('span', 'team-feed-dot'), title, count, iconEl('chevron', 14));

  function setOpen(isOpen: boolean) {
    head.ariaExpanded = String(isOpen);
    panel.classList.toggle('open', isOpen);
    storeChoice(OPEN_KEY, isOpen ? '1' : '0');
  }

  const grip = makeGrip({
    sized: list,
    edge: 'bottom',
    name: () => t('feed_resize'),
    storedAs: 'qv.team.feedHeight',
    limits: () => ({ min: LIST_MIN, max: $('view-main').offsetHeight - LEFT_FOR_CHAT }),
    apply: (height) => setSize(panel, '--feed-h', height),
  });
  panel.append(head, list, grip.element);
  $('chat-pane').prepend(panel);
  setOpen(storedChoice(OPEN_KEY) !== '0');
  onLayoutReset(() => setOpen(true));
  grip.paint();
  window.addEventListener('resize', grip.paint);
  return { panel, title, count, list };
}
