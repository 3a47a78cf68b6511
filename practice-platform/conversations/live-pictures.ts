// An agent's own browser: its current picture, and what the owner does in it after taking over.
import type { Agent, Businesses } from '../businesses/businesses.ts';
import { asText, Refusal, type Call, type Reply, type Routes } from '../server/routes.ts';

interface AgentsPage {
  takenOver: boolean;
  click?: { x: number; y: number };
  typed: string;
  key: string;
  scrolled: number;
}

/**
 * What can be wrong with the picture: it never changes, it is empty, or it is refused. In a message to an agent,
 * "#browse frozen" chooses the first.
 */
export const pictureTroubles = ['frozen', 'empty', 'forbidden'];

export const livePicturePath = (agentId: string, trouble = '') =>
  `/api/agent-media/live/${[agentId, trouble, 'jpg'].filter(Boolean).join('.')}`;

export function livePictures({ agentOf }: Businesses): Routes {
  const pages = new Map<Agent, AgentsPage>();

  function pageOf(call: Call, agentId = call.ids.agent): AgentsPage {
    const agent = agentOf(call, agentId);
    const page = pages.get(agent) ?? { takenOver: false, typed: '', key: '', scrolled: 0 };
    pages.set(agent, page);
    return page;
  }

  return {
    'GET /api/agent-media/live/{name}': (call) => {
      const [agentId, trouble] = asText(call.ids.name).split('.');
      const page = pageOf(call, agentId);
      if (trouble === 'forbidden') throw new Refusal(403, 'Not your picture');
      if (trouble === 'empty') return { body: '' };
      return picture(page, trouble === 'frozen' ? '09:41:00' : new Date().toTimeString().slice(0, 8));
    },
    'POST /api/agents/{agent}/browser/takeover': (call) => {
      pageOf(call).takenOver = Boolean(call.body.on);
      return { body: { on: Boolean(call.body.on) } };
    },
    'POST /api/agents/{agent}/browser/input': (call) => {
      const page = pageOf(call);
      if (!page.takenOver) throw new Refusal(409, 'The agent has its browser');
      const { type, x, y, text, key, direction } = call.body;
      if (type === 'click') page.click = { x: Number(x), y: Number(y) };
      if (type === 'type') page.typed += asText(text);
      if (type === 'key') page.key = asText(key);
      if (key === 'Backspace') page.typed = page.typed.slice(0, -1);
      if (type === 'scroll') page.scrolled = Math.max(0, page.scrolled + (direction === 'down' ? 1 : -1));
      return { body: { ok: true } };
    },
  };
}

/** A drawing instead of the real platform's JPEG: it needs no encoder, and a test can read its content. */
function picture({ click, typed, key, scrolled }: AgentsPage, time: string): Reply {
  const text = (x: number, y: number, size: number, words: string, colour = '#33302b') =>
    `<text x="${x}" y="${y}" font-size="${size}" fill="${colour}">${words.replace(/[<&\p{Cc}]/gu, ' ')}</text>`;
  const flours = ['Rye', 'Wheat', 'Spelt'].map((flour, at) => {
    const x = 80 + at * 384;
    const card = `<rect x="${x}" y="330" width="352" height="280" rx="16" fill="#f1e4cc"/>`;
    return card + text(x + 32, 510, 44, `${flour} flour`) + text(x + 32, 570, 34, `${18 + at * 3}.50 a sack`);
  });
  const body = `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="800" font-family="sans-serif">
    <rect width="1280" height="800" fill="#fffdf8"/>
    <g transform="translate(0 ${-40 * scrolled})">
      <rect x="80" y="180" width="1120" height="96" rx="16" fill="#fff" stroke="#c9bfae" stroke-width="3"/>
      ${typed ? text(112, 242, 40, typed) : text(112, 242, 40, 'Search the mill', '#9b9283')}
      ${flours.join('')}
    </g>
    <rect width="1280" height="120" fill="#5c4326"/>
    ${text(80, 78, 48, 'The Old Mill', '#fff')}${text(1020, 76, 40, time, '#fff')}
    ${text(80, 740, 34, [click && `Click: ${click.x}, ${click.y}`, key && `Key: ${key}`].filter(Boolean).join(' · '))}
    ${click ? `<circle cx="${click.x}" cy="${click.y}" r="22" fill="#d92d20" opacity="0.7"/>` : ''}
  </svg>`;
  return { headers: { 'content-type': 'image/svg+xml' }, body };
}
