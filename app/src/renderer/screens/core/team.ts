// The faces of the business's agents, in an ellipse around the light that stands for the agent manager.
import { makeAvatar } from '../../controls/avatar.ts';
import { rowsById } from '../../shared/rows-by-id.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { h, setText, type ScreenContext } from '../host/index.ts';
import { readMember, type Member } from './member.ts';
import type { CoreNews } from './news.ts';
import type { AgentAtWork, Calls, RunEvent } from './routes.ts';
import { t } from './words.ts';

/** Where an agent's face is. A line leads there from the light in the middle. */
export interface Place {
  id: string;
  x: number;
  y: number;
  r: number;
  hue: number;
  hot: boolean;
}

const MOST = 12;
const HOT_MS = 9000;
const HUES = [222, 268, 190, 318, 160, 244, 28, 205, 290, 175, 340, 230];
const ID_FIELDS = ['execution_agent_id', 'delegate_agent_id', 'target_agent_id', 'agent_id'];

export type Team = ReturnType<typeof openTeam>;

export function openTeam(ctx: ScreenContext, calls: Calls, { changed, placed, wanted }: CoreNews) {
  let members: Member[] = [];
  /** Names of all agents by id, also of those whose faces have no room on the screen. */
  let names = new Map<string, string>();
  const node = h('div.core-ring', { role: 'group', ariaLabel: t('teamTitle') });
  const count = h('span.core-count');
  const rows = rowsById<Member>(node, (member) => {
    const { row, update } = drawMember(member);
    row.onclick = () => {
      const now = members.find(({ id }) => id === member.id) ?? member;
      wanted.tell({ of: 'agent', member: now, from: row });
    };
    return { row, update };
  });

  async function load() {
    let listed: AgentAtWork[];
    try {
      listed = await calls.agentsAtWork();
    } catch {
      return; // the team stays as it was until the next poll
    }
    names = new Map(listed.map((agent) => [agent.id, readMember(agent).name]));
    members = listed.slice(0, MOST).map((agent) => {
      const known = members.find(({ id }) => id === agent.id);
      const hasBegun = known && !known.isWorking && agent.isWorking;
      return { ...readMember(agent), flash: hasBegun ? Date.now() : (known?.flash ?? 0) };
    });
    paint();
    changed.tell();
  }

  function paint() {
    const working = members.filter(({ isWorking }) => isWorking).length;
    const words = `${working ? t('working', { n: working }) : t('agents')} · ${members.length}`;
    setText(count, words);
    rows.show(members);
    place();
  }

  function place() {
    const { clientWidth, clientHeight } = node;
    if (!clientWidth) return;
    const places = orbit(clientWidth, clientHeight);
    node.style.setProperty('--face', `${places.face}px`);
    for (const [at, row] of [...node.children].entries()) {
      const spot = places.members[at];
      if (!spot) continue;
      const { style } = row as HTMLElement;
      style.setProperty('--x', `${spot.x.toFixed(1)}px`);
      style.setProperty('--y', `${spot.y.toFixed(1)}px`);
    }
    placed.tell();
  }

  const isHot = ({ isWorking, flash }: Member) => isWorking || Date.now() - flash < HOT_MS;

  function orbit(width: number, height: number) {
    const { face, rx, ry, cy } = ellipse(members.length, width, height);
    const spots = members.map((member, at): Place => {
      const angle = -Math.PI / 2 + (at / members.length) * 2 * Math.PI;
      return {
        id: member.id,
        x: width / 2 + Math.cos(angle) * rx,
        y: cy + Math.sin(angle) * ry,
        r: face / 2,
        hue: HUES[at % HUES.length]!,
        hot: isHot(member),
      };
    });
    return { members: spots, rx, ry, cy, face };
  }

  function drawMember(first: Member) {
    const row = h('button.core-member', { type: 'button' });
    const whenOther = whenDifferent();
    function update(member: Member) {
      row.classList.toggle('hot', isHot(member));
      row.classList.toggle('working', member.isWorking);
      const { name, part, role, avatar } = member;
      whenOther([name, part, role, avatar], () => {
        row.title = role || name;
        row.replaceChildren(
          faceOf(member, ctx),
          h('strong', { dir: 'auto' }, name || '?'),
          h('small', { dir: 'auto' }, part || role),
          h('span.core-badge', t('stWorking')),
        );
      });
    }
    update(first);
    return { row, update };
  }

  return {
    node,
    count,
    load,
    place,
    orbit,
    members: () => members,
    nameOf: (id: string) => names.get(id) ?? '',
    of: (id: string) => members.find((member) => member.id === id),
    /** Highlights an agent that takes part in the owner's request. */
    light(member: Member) {
      member.flash = Date.now();
      paint();
    },
    /** The agent that an event of a run is about. */
    namedIn({ metadata, title, message }: RunEvent): Member | undefined {
      const action = Object(metadata.action) as Record<string, unknown>;
      const ids = [...ID_FIELDS.map((name) => metadata[name]), action.agent_id, action.target_agent_id];
      const words = `${title} ${message}`;
      return (
        members.find(({ id }) => ids.includes(id)) ?? members.find(({ name }) => name && words.includes(name))
      );
    },
    mark(id: string) {
      for (const row of node.children) row.classList.toggle('open', (row as HTMLElement).dataset.id === id);
    },
  };
}

/** The size of the agents' faces, and the ellipse on which they stand, for an area of this size in pixels. */
function ellipse(members: number, width: number, height: number) {
  const face = Math.round(
    Math.max(58, Math.min(Math.max(members, 1) > 8 ? 88 : 108, height * 0.135, width * 0.12)),
  );
  const ry = Math.max(80, height / 2 - face / 2 - 48);
  const rx = Math.max(90, Math.min(width / 2 - Math.max(face / 2 + 14, 74), ry * 1.6));
  return { face, rx, ry, cy: height / 2 - 18 };
}

type Faced = Pick<Member, 'id' | 'name' | 'avatar'>;

export const faceOf = ({ id, name, avatar }: Faced, ctx: ScreenContext) => {
  const face = makeAvatar({ id, name } as Parameters<typeof makeAvatar>[0]);
  if (!avatar) return face;
  const initial = face.textContent;
  const picture = h('img', { alt: '', src: ctx.media(avatar), onerror: () => (face.textContent = initial) });
  face.replaceChildren(picture);
  return face;
};
