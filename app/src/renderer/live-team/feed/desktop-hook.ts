// Connects the page to the desktop app. The app shows the feed, the list of what the team does now, in its own chat
// column and opens agents from there. The cards are fitted again when the app resizes the page.
import type { TeamFeed, TeamFeedItem, TeamFeedPerson, QvDesktop } from '../../../shared/records/team.ts';
import { hasUnsentTexts } from '../live-model/unsent-texts.ts';
import { S } from '../live-model/store.ts';
import { holdsMessages } from '../missions/hand-over.ts';
import { clip, str } from '../page/text.ts';
import { relTime } from '../words/relative-time.ts';
import { t, tKey } from '../words/words.ts';
import { feedItems, type FeedItem } from './feed-items.ts';
import { feedName } from './people.ts';

const FEED_MS = 1200;
const SIZE_MS = 300;
const MOST = 40;

interface Acts {
  /** Brings an agent into view and opens it. */
  open(agentId: string): void;
  fit(): void;
  /** When the owner last moved or scaled the view. */
  lastUserMove(): number;
}

export function desktopCanvas(desktop: QvDesktop, { open, fit, lastUserMove }: Acts) {
  document.body.classList.add('qv-desktop');
  let told = '';
  let size = '';
  let fittedAt = 0;

  function tellFeed() {
    if (!S.ready) return;
    const feed = teamFeed();
    const text = JSON.stringify(feed);
    if (text === told) return;
    told = text;
    desktop.feed(feed);
  }

  function followSize() {
    const now = `${innerWidth} ${innerHeight}`;
    if (!S.ready || document.hidden || !innerWidth || now === size) return;
    const isFirst = size === '';
    size = now;
    if (!isFirst && lastUserMove() > fittedAt) return;
    fit();
    fittedAt = Date.now();
  }

  setInterval(() => document.hidden || tellFeed(), FEED_MS);
  // also sends the feed at the moment when the page is hidden, so that the app knows of drafts written just before
  document.addEventListener('visibilitychange', tellFeed);
  setInterval(followSize, SIZE_MS);
  desktop.onFeedOpen((key) => {
    const item = feedItems().find((one) => one.key === key);
    const id = item && agentOfItem(item);
    if (id) open(id);
  });
}

/** Id of the agent that an item leads to; empty if there is none. */
export const agentOfItem = ({ from, to }: FeedItem) => to || (from === 'owner' ? '' : from);

const teamFeed = (): TeamFeed => ({
  title: t('feedTitle'),
  empty: t('feedEmpty'),
  items: feedItems().slice(0, MOST).map(feedItem),
  hasDrafts: hasUnsentTexts() || holdsMessages(),
});

const feedItem = ({ key, st, at, from, to, toName, text }: FeedItem): TeamFeedItem => ({
  key,
  st,
  stLabel: tKey(`st_${st}`),
  at,
  when: relTime(at),
  from: person(from),
  to: to ? person(to) : toName ? { id: '', name: toName } : null,
  text: clip(text, 170),
});

function person(id: string): TeamFeedPerson | null {
  if (id === 'owner') return { id, name: feedName(id) };
  const agent = S.byId.get(id);
  if (!agent) return null;
  const { avatar_url, avatar_updated_at } = agent.meta;
  return {
    id,
    name: feedName(id),
    full: agent.name,
    avatar_url: str(avatar_url),
    avatar_updated_at: str(avatar_updated_at),
  };
}
