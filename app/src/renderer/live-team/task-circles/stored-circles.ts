// Stores the circles of tasks, so that they return after a restart. In the app all businesses share one storage: stored
// circles of unknown agents belong to another business, and are written back until they expire.
import { storeChoice, storedList } from '../../shared/stored-choices.ts';
import { fieldsOf, type Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { hasIcon } from '../page/icons.ts';
import { clamp, clip, str } from '../page/text.ts';
import { circles, isOver, MOST_CIRCLES, ORB, OVER, type Circle, type CircleState } from './circles.ts';

const KEY = 'agentsLive.orbs';
export const KEPT = 12 * 3600_000;
const LONGEST_REQUEST = 6000;
const FAR = 4000;

let strangers: Fields[] = [];
let timer: ReturnType<typeof setTimeout> | undefined;

export function saveSoon() {
  clearTimeout(timer);
  timer = setTimeout(save, 400);
}

const rowOf = (circle: Circle): Fields => ({
  id: circle.id,
  a: circle.agentId,
  r: circle.runId,
  c: circle.convId,
  l: circle.label,
  i: circle.icon,
  x: Math.round(circle.dx),
  y: Math.round(circle.dy),
  p: circle.chosenIn,
  t: circle.at,
  s: isOver(circle) ? circle.state : '',
  d: circle.doneAt,
  q: circle.request.length > LONGEST_REQUEST ? '' : circle.request, // an incomplete request must not run again
});

function save() {
  if (!ORB.on || convLocal() || !S.ready) return;
  const own = [...circles.values()].filter(({ local, runId }) => !local && runId).slice(-MOST_CIRCLES);
  const others = strangers.filter((row) => isYoung(row));
  storeChoice(KEY, JSON.stringify([...others, ...own.map(rowOf)]));
}

const numberOf = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);
const isYoung = ({ s, d, t }: Fields) =>
  Date.now() - ((OVER.includes(str(s)) && numberOf(d)) || numberOf(t)) < KEPT;

function readCircle(row: Fields): Circle | undefined {
  const [id, agentId, runId, state] = [str(row.id), str(row.a), str(row.r), str(row.s)];
  if (!id || !runId || !isYoung(row)) return undefined;
  const isEnded = OVER.includes(state);
  const at = numberOf(row.t);
  const offset = (value: unknown) => clamp(numberOf(value), -FAR, FAR);
  return {
    id,
    agentId,
    runId,
    convId: str(row.c),
    label: clip(row.l, 60),
    icon: hasIcon(str(row.i)) ? str(row.i) : 'spark',
    dx: offset(row.x),
    dy: offset(row.y),
    chosenIn: str(row.p),
    at,
    state: isEnded ? (state as CircleState) : 'run',
    tick: '',
    doneAt: isEnded ? numberOf(row.d) || at : 0,
    local: false,
    request: typeof row.q === 'string' ? row.q : '',
    heardAt: Date.now(),
    askedAt: 0,
    newest: '',
  };
}

export function restore() {
  if (convLocal()) return;
  const rows = storedList(KEY).map(fieldsOf);
  strangers = rows.filter(({ a }) => !S.byId.has(str(a)));
  for (const row of rows.filter(({ a }) => S.byId.has(str(a))).slice(-MOST_CIRCLES)) {
    const circle = readCircle(row);
    if (circle && !S.hidden.has(circle.agentId) && !circles.has(circle.id)) circles.set(circle.id, circle);
  }
}
