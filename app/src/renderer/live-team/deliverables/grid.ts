// A grid of everything that the business's agents have made, newest first.
import './deliverables.css';
import { fill, h } from '../../shared/h.ts';
import { noteFocus } from '../../shared/replace-rows.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { avatarEl, looksOf } from '../card-parts/faces.ts';
import { iconButton } from '../chrome/icon-button.ts';
import { sayName } from '../live-model/agent-words.ts';
import { normQ } from '../live-model/matching.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { api, HttpError } from '../page/platform-access.ts';
import { enc } from '../page/text.ts';
import { tellTimes, timeSince } from '../words/relative-time.ts';
import { t, tKey } from '../words/words.ts';
import { isPage, mediaKind, ownPath, platformRel } from './addresses.ts';
import { merged, OUT_KINDS, readArtifacts, type Deliverable } from './artifacts.ts';
import { forgetTiles, outThumb } from './previews.ts';
import { fileOpen, openApart } from './private-files.ts';
import { viewOpen } from './viewer.ts';

const RESTS = 20_000;
const MOST_AGENTS = 60;
const AT_ONCE = 3;

const OUT = {
  items: [] as Deliverable[],
  busy: false,
  loadedAt: 0,
  failed: false,
  kind: 'all' as (typeof OUT_KINDS)[number],
};

const grid = h('.out-grid');
const draw = whenDifferent();

export function outBuild(section: HTMLElement) {
  const kinds = OUT_KINDS.map((kind) => {
    const pressed = String(kind === OUT.kind);
    return h('button', { type: 'button', 'aria-pressed': pressed, onclick: choose }, tKey(`out_k_${kind}`));
    function choose({ currentTarget }: Event) {
      OUT.kind = kind;
      for (const button of kinds) button.ariaPressed = String(button === currentTarget);
      outPaint();
    }
  });
  fill(
    section,
    h(
      'header',
      h('h2', t('out_title')),
      h('.segmented', { role: 'group', 'aria-label': t('out_kindLbl') }, kinds),
      iconButton('replay', t('out_refresh'), () => outLoad(true)),
    ),
    grid,
  );
}

export async function outLoad(force = false) {
  if (OUT.busy || convLocal() || (!force && Date.now() - OUT.loadedAt < RESTS)) return outPaint();
  OUT.busy = true;
  outPaint();
  const agents = S.agents.filter(({ status }) => status !== 'archived').slice(0, MOST_AGENTS);
  const queue = agents.map(({ id }) => id);
  const found: Deliverable[] = [];
  const unread = new Set<string>();
  async function work() {
    for (let id; (id = queue.shift());) {
      try {
        const path = `/api/agent-artifacts?agent_id=${enc(id)}&limit=80`;
        found.push(...readArtifacts(await api(path, { timeout: 30_000 }), id));
      } catch (failure) {
        if (failure instanceof HttpError && failure.status === 401) return;
        unread.add(id);
      }
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work));
  OUT.failed = agents.length > 0 && unread.size === agents.length;
  // if an agent's files couldn't be read now, those that were read earlier stay
  if (!OUT.failed) OUT.items = merged([...found, ...OUT.items.filter(({ agentId }) => unread.has(agentId))]);
  Object.assign(OUT, { busy: false, loadedAt: Date.now() });
  outPaint();
}

export function outPaint() {
  const query = normQ(S.query);
  const agentName = ({ agentId }: Deliverable) => S.byId.get(agentId)?.name ?? '';
  const matches = (item: Deliverable) =>
    [item.title, agentName(item)].some((text) => normQ(text).includes(query));
  const { kind, busy, failed, items } = OUT;
  const list = items.filter((item) => (kind === 'all' || item.kind === kind) && matches(item));
  const state = list.length ? '' : busy ? 'busy' : failed ? 'failed' : items.length ? 'none' : 'empty';
  // compares whole items, because a file that is made again keeps its address
  draw([state, kind, query, list, list.map(({ agentId }) => looksOf(S.byId.get(agentId)))], () => {
    forgetTiles();
    const focusAgain = noteFocus(grid, 'button', 'key');
    fill(grid, state ? notes[state]() : list.map(tile));
    focusAgain();
  });
  tellTimes(grid);
}

const note = (word: Parameters<typeof t>[0]) => h('p.muted', { role: 'status' }, t(word));
const notes = {
  busy: () => note('out_loading'),
  failed: () => [
    note('out_loadFail'),
    h('button', { type: 'button', onclick: () => outLoad(true) }, t('retry')),
  ],
  none: () => note('out_none'),
  empty: () => note('out_empty'),
};

function tile(item: Deliverable) {
  const { title, kind, agentId, at, url } = item;
  const agent = S.byId.get(agentId);
  const label = title || tKey(`out_k_${kind}`);
  const button: HTMLElement = h(
    'button.out-tile',
    {
      ...{ type: 'button', title, 'aria-label': label, dataset: { key: url } },
      onclick: () => outOpen(item, button),
    },
    outThumb(item),
    title && h('b', { dir: 'auto' }, title),
    h('.out-by', avatarEl(agent), h('span', agent ? sayName(agent) : ''), h('small', timeSince(at))),
  );
  return button;
}

function outOpen({ url, kind, title }: Deliverable, control: HTMLElement) {
  const own = ownPath(url);
  const open = platformRel(url);
  const media = mediaKind(url);
  if (own) return kind === 'site' || isPage(own) ? openApart(own) : void fileOpen(own, title, control);
  if (open && kind === 'image') return viewOpen({ kind, url: open, title });
  if (open && kind === 'video' && (media === 'video' || media === 'audio'))
    return viewOpen({ kind: media, url: open, title });
  if (open || /^https?:/i.test(url)) openApart(open || url);
}
