// Dots that move along lit edges, and single comets for commands on their way and results that come back. Dots and
// comets have a canvas of their own, so that moving them repaints nothing else.
import { $ } from '../../shared/element.ts';
import { RM } from '../page/environment.ts';
import { clamp } from '../page/text.ts';
import { polyAt, type Poly, type Pt } from './curves.ts';
import { EDGES, type Edge } from './edges.ts';
import { ease, kick, V } from './map-state.ts';

/** W: white-green, for commands; G: green; L: lime; A: amber; R: red. */
type PulseColour = 'W' | 'G' | 'L' | 'A' | 'R';

const tokens: Record<PulseColour, string> = {
  W: '--command',
  G: '--work',
  L: '--result',
  A: '--wait',
  R: '--fail',
};

interface Pulse {
  P: Poly;
  t0: number;
  dur: number;
  rev: boolean;
  colour: PulseColour;
  done(): void;
}

let PULSES: Pulse[] = [];
let canvas: HTMLCanvasElement;
let pen: CanvasRenderingContext2D;
let isEmpty = true;
/** The glow of each colour, drawn once per theme. Kept as images, because a canvas would be copied for every dot. */
let glows: { theme: string; of: Map<PulseColour, ImageBitmap> } = { theme: '', of: new Map() };

const SPRITE = 32;

export function drawParticlesIn(element: HTMLCanvasElement) {
  canvas = element;
  pen = canvas.getContext('2d')!;
}

function glowOf(colour: PulseColour): ImageBitmap {
  const theme = document.documentElement.dataset.theme ?? '';
  if (glows.theme !== theme) glows = { theme, of: new Map() };
  const known = glows.of.get(colour) ?? drawGlow(colour);
  glows.of.set(colour, known);
  return known;
}

function drawGlow(colour: PulseColour) {
  const sprite = new OffscreenCanvas(SPRITE, SPRITE);
  const brush = sprite.getContext('2d')!;
  const style = getComputedStyle(document.documentElement);
  const [core, own] = [style.getPropertyValue('--glow-core'), style.getPropertyValue(tokens[colour])];
  const middle = SPRITE / 2;
  const gradient = brush.createRadialGradient(middle, middle, 0, middle, middle, middle);
  const faded = (share: number) => `color-mix(in srgb, ${own} ${share}%, transparent)`;
  gradient.addColorStop(0, core);
  gradient.addColorStop(0.28, own);
  gradient.addColorStop(0.56, faded(50));
  gradient.addColorStop(1, faded(0));
  brush.fillStyle = gradient;
  brush.fillRect(0, 0, SPRITE, SPRITE);
  return sprite.transferToImageBitmap();
}

/** Where the map's origin is on the canvas. */
let origin: Pt = { x: 0, y: 0 };

function begin() {
  const vp = $('vp');
  const ratio = devicePixelRatio;
  const [width, height] = [vp.clientWidth, vp.clientHeight];
  const isList = V.mode === 'scroll';
  if (canvas.width !== Math.round(width * ratio) || canvas.height !== Math.round(height * ratio)) {
    Object.assign(canvas, { width: Math.round(width * ratio), height: Math.round(height * ratio) });
    Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` });
  }
  origin = isList ? { x: -vp.scrollLeft, y: -vp.scrollTop } : { x: V.tx, y: V.ty };
  if (isList) canvas.style.transform = `translate(${vp.scrollLeft}px, ${vp.scrollTop}px)`;
  pen.setTransform(ratio, 0, 0, ratio, 0, 0);
  clearParticles();
}

function draw({ x, y }: Pt, radius: number, opacity: number, colour: PulseColour) {
  const r = radius * V.s;
  pen.globalAlpha = opacity;
  pen.drawImage(glowOf(colour), x * V.s + origin.x - r, y * V.s + origin.y - r, 2 * r, 2 * r);
  isEmpty = false;
}

export function clearParticles() {
  if (!isEmpty) pen.clearRect(0, 0, canvas.width, canvas.height);
  isEmpty = true;
}

/** Removes all comets without calling their `done`. */
export function dropPulses() {
  PULSES = [];
  clearParticles();
}

/** Draws one frame. True while anything moves. */
export function stepParticles(now: number): boolean {
  begin();
  let moves = PULSES.length > 0;
  for (const edge of EDGES.values()) moves = stepEdge(edge, now) || moves;
  for (const pulse of [...PULSES].reverse()) stepPulse(pulse, now);
  return moves;
}

function stepEdge({ state, P, phase }: Edge, now: number): boolean {
  if (!P?.len) return false;
  if (state === 'live') {
    const apart = 14 / V.s;
    for (let at = (now / 55 / V.s) % apart; at < P.len; at += apart) draw(polyAt(P, at), 2.6 / V.s, 0.9, 'G');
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

/** Sends one comet along a curve. Without a curve, or with reduced motion, only `done` is called. */
export function pulseAlong(
  P: Poly | undefined,
  { dur, rev = false, colour = 'W', done = () => {} }: PulseOptions,
) {
  if (RM.on || !P?.len) return void setTimeout(done, RM.on ? 0 : 10);
  PULSES.push({ P, t0: performance.now(), dur: dur ?? clamp(1.25 * P.len, 480, 1300), rev, colour, done });
  kick();
}
