// What travels along lit edges: a steady train on running work, and single comets for what is sent and comes back.
import { RM } from '../page/environment.ts';
import { sv } from '../page/svg.ts';
import { clamp } from '../page/text.ts';
import { polyAt, type Poly, type Pt } from './curves.ts';
import type { Edge } from './edges.ts';
import { EDGES } from './edges.ts';
import { ease, kick } from './map-state.ts';

/** White-green for commands, green, lime, amber and red. */
export type PulseColour = 'W' | 'G' | 'L' | 'A' | 'R';

interface Pulse {
  P: Poly;
  t0: number;
  dur: number;
  rev: boolean;
  colour: PulseColour;
  done(): void;
}

interface Dot {
  circle: SVGCircleElement;
  fill: string;
  shown: boolean;
}

const POOL: Dot[] = [];
let poolUsed = 0;
let PULSES: Pulse[] = [];
let layer: SVGElement;

export const drawParticlesIn = (element: SVGElement) => void (layer = element);

function draw({ x, y }: Pt, radius: number, opacity: number, colour: PulseColour) {
  const dot = (POOL[poolUsed++] ??= newDot());
  const { circle } = dot;
  circle.setAttribute('cx', x.toFixed(1));
  circle.setAttribute('cy', y.toFixed(1));
  circle.setAttribute('r', radius.toFixed(2));
  circle.setAttribute('opacity', opacity.toFixed(2));
  dot.shown = true;
  if (dot.fill === colour) return;
  dot.fill = colour;
  circle.setAttribute('fill', `url(#p${colour})`);
}

const newDot = (): Dot => ({ circle: layer.appendChild(sv('circle', { r: 0 })), fill: '', shown: false });

function hideFrom(first: number) {
  for (const dot of POOL.slice(first)) {
    if (!dot.shown) continue;
    dot.shown = false;
    dot.circle.setAttribute('r', '0');
  }
}

export const clearParticles = () => hideFrom(0);

/** Everything in flight is gone, and nobody hears of its arrival. */
export function dropPulses() {
  PULSES = [];
  clearParticles();
}

/** True while anything moves. */
export function stepParticles(now: number): boolean {
  poolUsed = 0;
  let moves = PULSES.length > 0;
  for (const edge of EDGES.values()) moves = stepEdge(edge, now) || moves;
  for (const pulse of [...PULSES].reverse()) stepPulse(pulse, now);
  hideFrom(poolUsed);
  return moves;
}

function stepEdge({ state, P, flow, phase }: Edge, now: number): boolean {
  if (!P?.len) return false;
  if (state === 'live' && flow) {
    flow.setAttribute('stroke-dashoffset', (-((now / 55) % 14)).toFixed(1));
    return true;
  }
  if (state !== 'hot' && state !== 'cmd') return false;
  const isHot = state === 'hot';
  const [speed, apart, least, most] = isHot ? [165, 82, 3, 8] : [110, 170, 2, 4];
  const count = clamp(Math.round(P.len / apart), least, most);
  const base = ((now / 1000) * speed) / P.len + phase;
  for (let i = 0; i < count; i++) {
    const k = (base + i / count) % 1;
    const colour = !isHot ? 'W' : k < 0.38 ? 'G' : k < 0.72 ? 'L' : 'A';
    draw(polyAt(P, k * P.len), isHot ? 5.4 : 4.4, Math.min(1, 7 * k, 7 * (1 - k)), colour);
  }
  return true;
}

function stepPulse(pulse: Pulse, now: number) {
  const { P, t0, dur, rev, colour, done } = pulse;
  const k = (now - t0) / dur;
  if (k >= 1) {
    PULSES = PULSES.filter((one) => one !== pulse);
    return done();
  }
  for (let j = 0; j < 7; j++) {
    const way = clamp(ease(Math.max(0, k)) * P.len - 7.5 * j, 0, P.len);
    const radius = j ? Math.max(1.6, 5.6 - 0.6 * j) : 8;
    draw(polyAt(P, rev ? P.len - way : way), radius, j ? Math.max(0.12, 0.8 - 0.11 * j) : 1, colour);
  }
}

interface PulseOptions {
  dur?: number;
  rev?: boolean;
  colour?: PulseColour;
  done?(): void;
}

/** One comet along a curve. Without one, or with less motion, only its arrival is told. */
export function pulseAlong(
  P: Poly | undefined,
  { dur, rev = false, colour = 'W', done = () => {} }: PulseOptions,
) {
  if (RM.on || !P?.len) return void setTimeout(done, RM.on ? 0 : 10);
  PULSES.push({ P, t0: performance.now(), dur: dur ?? clamp(1.25 * P.len, 480, 1300), rev, colour, done });
  kick();
}
