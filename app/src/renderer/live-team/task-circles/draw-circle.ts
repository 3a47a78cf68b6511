// Draws one circle: its ring, label and status and, at the end, its picture and cost.
import { fill, h } from '../../shared/h.ts';
import { shape } from '../../shared/svg-shape.ts';
import { picture } from '../card-parts/faces.ts';
import { whenNew } from '../card-parts/when-new.ts';
import { forAgent } from '../live-model/agent-words.ts';
import { costOf } from '../live-model/run-costs.ts';
import { S } from '../live-model/store.ts';
import { UNR } from '../live-model/unread.ts';
import { RM } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { wallScale } from '../team-view/wall-state.ts';
import { fmtCredits } from '../words/credits.ts';
import { t } from '../words/words.ts';
import { isOver, remove, stateOf, type Circle, type CircleState } from './circles.ts';
import { moveByHand } from './move-by-hand.ts';
import { openCircle, runAgain, stopTask } from './task-acts.ts';
import { taskPicture } from './task-picture.ts';

interface Point {
  x: number;
  y: number;
}

export interface Drawn {
  el: HTMLElement;
  line: SVGPathElement;
  /** Where the circle is on the layer with all circles; undefined while the circle is hidden. */
  place?: Point;
  put(at: Point, size: number, path: string): void;
  hide(): void;
  paint(): void;
}

export const stateWords = {
  send: 'tk_sending',
  run: 'tk_working',
  done: 'tk_answer',
  approval: 'tk_approval',
  input: 'tk_input',
  failed: 'tk_failed',
  blocked: 'tk_blocked',
  cancelled: 'tk_cancelled',
} as const;

const lineStyles: Record<CircleState, string> = {
  send: 'live',
  run: 'live',
  approval: 'queued',
  input: 'queued',
  done: 'done',
  failed: 'fail',
  blocked: 'fail',
  cancelled: 'org',
};
const badges: Partial<Record<CircleState, string>> = {
  done: 'done',
  failed: 'error',
  blocked: 'error',
  approval: 'approval',
  input: 'input',
};

const COST_TRIES = 4;
const COST_AGAIN = 9000;

export function drawCircle(circle: Circle): Drawn {
  const last: Record<string, string> = {};
  const act = (icon: string, word: 'orb_remove' | 'orb_again' | 'orb_stop', run: () => void) =>
    h('button.orb-act', { type: 'button', title: t(word), 'aria-label': t(word), onclick: run }, ico(icon));
  const ring = shape('svg', { viewBox: '0 0 70 70', class: 'orb-ring', 'aria-hidden': 'true' });
  ring.append(
    shape('circle', { cx: 35, cy: 35, r: 33, class: 'track' }),
    shape('circle', { cx: 35, cy: 35, r: 33, class: 'arc' }),
  );
  const inside = h('span.orb-in', ico(circle.icon));
  const badge = h('span.orb-badge');
  const button = h('button.orb-btn-round', { type: 'button' }, ring as unknown as HTMLElement, inside, badge);
  const line = shape('path');
  const status = h('small');
  const removal = act('close', 'orb_remove', () => remove(circle));
  const stop = act('stop', 'orb_stop', () => stopTask(circle));
  const again = act('replay', 'orb_again', () => runAgain(circle));
  const el = h(
    '.orb',
    button,
    h('.orb-words', h('b', { dir: 'auto' }, circle.label), status),
    h('.orb-acts', stop, again, removal),
  );
  const justMoved = moveByHand(button, circle, wallScale);
  button.onclick = () => justMoved() || openCircle(circle);

  const pop = (scale: string[], duration: number) =>
    RM.on || button.animate({ scale }, { duration, easing: 'ease-out' });
  if (Date.now() - circle.at < 450) pop(['0.3', '1'], 450);

  let cost = 0;
  let wasAsked = false;
  async function askCost(tries = 1): Promise<void> {
    const burned = await costOf(circle.agentId, circle.runId);
    if (burned === undefined) {
      if (tries < COST_TRIES) setTimeout(() => void askCost(tries + 1), COST_AGAIN);
      return;
    }
    cost = burned;
    paint();
  }

  async function showPicture() {
    const address = await taskPicture(circle);
    if (!address || !isOver(circle)) return;
    const image = picture(address);
    image.loading = 'eager';
    inside.append(image);
  }

  function paint() {
    const agent = S.byId.get(circle.agentId);
    const state = stateOf(circle);
    const over = isOver(circle);
    const counted = fmtCredits(cost);
    const costs = over && cost > 0 ? t('cr_n', { n: counted === '1' ? 1 : counted }) : '';
    const goes = (state === 'run' && circle.tick) || t(stateWords[state]);
    const text = [forAgent(agent, goes), costs].filter(Boolean).join(' · ');
    const isUnread = state === 'done' && UNR.list.has(circle.convId);
    whenNew(last, 'class', `orb o-${state}${isUnread ? ' unr' : ''}`, (name) => (el.className = name));
    whenNew(last, 'line', `wl ${lineStyles[state]}`, (name) => line.setAttribute('class', name));
    whenNew(last, 'text', text, () => {
      status.textContent = text;
      button.ariaLabel = `${circle.label}. ${text}`;
    });
    whenNew(last, 'badge', badges[state] ?? '', (icon) => fill(badge, icon && ico(icon)));
    if (over && last.over === 'false') pop(['1', '1.14', '1'], 900);
    whenNew(last, 'over', String(over), () => (button.title = t(over ? 'orb_open' : 'orb_steps')));
    removal.hidden = !over && circle.mission !== undefined;
    stop.hidden = circle.local || over || !circle.runId || state === 'send';
    stop.disabled = circle.stopping ?? false;
    again.hidden = circle.local || !over || !circle.request;
    if (!over || circle.local || !circle.runId) {
      if (!over && wasAsked) {
        // another message of the conversation has restarted the task
        [wasAsked, cost] = [false, 0];
        fill(inside, ico(circle.icon));
      }
      return;
    }
    if (wasAsked) return;
    wasAsked = true;
    void askCost();
    if (state === 'done') void showPicture();
  }

  const parts: Drawn = {
    el,
    line,
    paint,
    put(at, size, path) {
      parts.place = at;
      if (el.hidden) el.hidden = false;
      el.style.transform = `translate(${at.x.toFixed(1)}px, ${at.y.toFixed(1)}px) scale(${size.toFixed(3)})`;
      whenNew(last, 'path', path, (d) => line.setAttribute('d', d));
    },
    hide() {
      parts.place = undefined;
      el.hidden = true;
      whenNew(last, 'path', '', () => line.setAttribute('d', ''));
    },
  };
  return parts;
}
