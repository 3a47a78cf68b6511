// Draws what surrounds the agent manager's light: dust, the orbit of the agents, and a line with sparks to each agent.
import type { Place } from '../team.ts';

export interface Orbit {
  members: Place[];
  rx: number;
  ry: number;
  cy: number;
}

const MOTES = Array.from({ length: 70 }, (_, at) => ({
  x: (at * 0.618034) % 1,
  y: (at * 0.754878) % 1,
  radius: 0.5 + (at % 5) * 0.28,
  speed: 0.4 + (at % 7) * 0.12,
}));
const ARCS = 26;
const TURN = 2 * Math.PI;

export function openField(stage: HTMLElement) {
  const canvas = document.createElement('canvas');
  canvas.className = 'core-field';
  stage.prepend(canvas);
  const context = canvas.getContext('2d');

  return {
    draw(orbit: Orbit, lightRadius: number, clock: number, isDay: boolean) {
      if (!context) return;
      const { clientWidth: width, clientHeight: height } = stage;
      const scale = Math.min(devicePixelRatio, 2);
      const [wide, high] = [Math.round(width * scale), Math.round(height * scale)];
      if (canvas.width !== wide || canvas.height !== high)
        Object.assign(canvas, { width: wide, height: high });
      context.setTransform(scale, 0, 0, scale, 0, 0);
      context.clearRect(0, 0, width, height);
      const ink = (opacity: number) => `rgb(${isDay ? '63 91 224' : '128 158 255'} / ${opacity})`;
      const center = { x: width / 2, y: orbit.cy };

      for (const { x, y, radius, speed } of MOTES) {
        const twinkle = 0.5 + 0.5 * Math.sin(clock * speed * 1.6 + x * 40);
        const risen = (((y - clock * 0.004 * speed) % 1) + 1) % 1;
        context.fillStyle = ink((0.08 + 0.3 * twinkle) * (isDay ? 0.6 : 1));
        context.beginPath();
        context.arc(x * width, risen * height, radius, 0, TURN);
        context.fill();
      }
      if (orbit.members.length > 1) drawOrbit(context, orbit, center, clock, ink);
      for (const [at, member] of orbit.members.entries())
        drawLink(context, member, at, { center, lightRadius, clock, isDay, ink });
    },
  };
}

type Point = { x: number; y: number };
type Ink = (opacity: number) => string;

function drawOrbit(
  context: CanvasRenderingContext2D,
  { rx, ry }: Orbit,
  { x, y }: Point,
  clock: number,
  ink: Ink,
) {
  context.lineWidth = 1;
  context.strokeStyle = ink(0.13);
  context.beginPath();
  context.ellipse(x, y, rx, ry, 0, 0, TURN);
  context.stroke();
  context.lineWidth = 1.6;
  for (let arc = 0; arc < ARCS; arc++) {
    const end = clock * 0.16 - arc * 0.022;
    context.strokeStyle = ink(0.55 * (1 - arc / ARCS) ** 2);
    context.beginPath();
    context.ellipse(x, y, rx, ry, 0, end - 0.024, end);
    context.stroke();
  }
}

interface Around {
  center: Point;
  lightRadius: number;
  clock: number;
  isDay: boolean;
  ink: Ink;
}

function drawLink(
  context: CanvasRenderingContext2D,
  { x, y, r, hue, hot }: Place,
  at: number,
  around: Around,
) {
  const { center, lightRadius, clock, isDay, ink } = around;
  const [dx, dy] = [x - center.x, y - center.y];
  const distance = Math.hypot(dx, dy);
  if (distance < lightRadius + r + 20) return;
  const [ux, uy] = [dx / distance, dy / distance];
  // an agent right above the light has its name below its face, so the line ends earlier
  const short = r + (uy < -0.85 ? 58 : 7);
  const start = { x: center.x + ux * lightRadius * 1.12, y: center.y + uy * lightRadius * 1.12 };
  const end = { x: x - ux * short, y: y - uy * short };
  const bend = distance * 0.09 * (at % 2 ? -1 : 1);
  const control = { x: (start.x + end.x) / 2 - uy * bend, y: (start.y + end.y) / 2 + ux * bend };

  const color = context.createLinearGradient(start.x, start.y, end.x, end.y);
  color.addColorStop(0, ink(hot ? 0.75 : 0.34));
  color.addColorStop(1, `hsl(${hue} 90% ${isDay ? 50 : 72}% / ${hot ? 0.8 : 0.16})`);
  context.strokeStyle = color;
  context.lineWidth = hot ? 1.8 : 1;
  context.beginPath();
  context.moveTo(start.x, start.y);
  context.quadraticCurveTo(control.x, control.y, end.x, end.y);
  context.stroke();

  const [count, rate, radius] = hot ? [5, 0.34, 9] : [1, 0.09, 6];
  for (let spark = 0; spark < count; spark++) {
    const s = (clock * rate + spark / count + at * 0.37) % 1;
    const fade = Math.sin(Math.PI * s);
    const along = (from: number, over: number, to: number) =>
      (1 - s) ** 2 * from + 2 * (1 - s) * s * over + s ** 2 * to;
    const [sx, sy] = [along(start.x, control.x, end.x), along(start.y, control.y, end.y)];
    const glow = context.createRadialGradient(sx, sy, 0, sx, sy, radius);
    glow.addColorStop(0, `hsl(${hue} 100% ${isDay ? 55 : 88}% / ${fade})`);
    glow.addColorStop(0.25, `hsl(${hue} 100% ${isDay ? 55 : 72}% / ${fade / 2})`);
    glow.addColorStop(1, `hsl(${hue} 100% 60% / 0)`);
    context.fillStyle = glow;
    context.fillRect(sx - radius, sy - radius, radius * 2, radius * 2);
  }
}
