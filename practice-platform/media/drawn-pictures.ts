// Draws pictures in place of an image model: with the wanted ratio, words in English or Hebrew, and perhaps a picture
// from the request inside. The drawing library is loaded at the first use.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { SKRSContext2D } from '@napi-rs/canvas';

export interface Drawing {
  /** Width to height, such as "16:9". */
  ratio: string;
  headline: string;
  /** A smaller text below the headline. */
  line?: string;
  /** Each number gives another look. */
  seed: number;
  /** A picture from the request, drawn inside this one. */
  inside?: Uint8Array;
  /** Whether the picture `inside` fills the background. */
  isPhoto?: boolean;
  /** The longer side in pixels. */
  longest?: number;
}

const looks = [
  ['#f6d9b0', '#b8602f', '#3b2114'],
  ['#dfe8da', '#3d6b4f', '#14281d'],
  ['#e4dcf3', '#6b4fa0', '#241539'],
  ['#fbd8cc', '#c4452f', '#43140c'],
  ['#d3e3f2', '#2f6694', '#0e2537'],
  ['#f1e7bd', '#96791f', '#352a08'],
] as const;

let canvas: Promise<typeof import('@napi-rs/canvas')> | undefined;

/** Loads the drawing library with the app's own fonts, "Inter" and "Heebo". */
export function openCanvas() {
  return (canvas ??= import('@napi-rs/canvas').then((module) => {
    const { resolve } = createRequire(join(process.cwd(), 'package.json'));
    for (const [face, file] of [
      ['Inter', 'inter/files/inter-latin-wght-normal.woff2'],
      ['Heebo', 'heebo/files/heebo-hebrew-wght-normal.woff2'],
    ] as const)
      module.GlobalFonts.register(readFileSync(resolve(`@fontsource-variable/${file}`)), face);
    return module;
  }));
}

const sizeOf = (ratio: string, longest = 900): [width: number, height: number] => {
  const [across = 1, down = 1] = ratio.split(':').map(Number);
  const scale = longest / Math.max(across, down);
  return [Math.round((across * scale) / 2) * 2, Math.round((down * scale) / 2) * 2];
};

export async function drawPicture(drawing: Drawing): Promise<Buffer> {
  const { createCanvas, loadImage } = await openCanvas();
  const { ratio, headline, line, seed, inside, isPhoto, longest } = drawing;
  const [width, height] = sizeOf(ratio, longest);
  const [ground, accent, ink] = looks[seed % looks.length]!;
  const board = createCanvas(width, height);
  const pen = board.getContext('2d');
  const unit = Math.min(width, height) / 100;

  const light = pen.createLinearGradient(0, 0, width, height);
  light.addColorStop(0, ground);
  light.addColorStop(1, '#ffffff');
  pen.fillStyle = light;
  pen.fillRect(0, 0, width, height);
  shapes(pen, { width, height, unit, accent, ink, seed });

  if (inside) {
    const picture = await loadImage(inside).catch(() => undefined);
    if (picture) {
      const side = isPhoto
        ? Math.max(width / picture.width, height / picture.height)
        : (unit * 46) / picture.width;
      const [wide, high] = [picture.width * side, picture.height * side];
      const [x, y] = isPhoto
        ? [(width - wide) / 2, (height - high) / 2]
        : [width - wide - unit * 7, unit * 7];
      pen.drawImage(picture, x, y, wide, high);
    }
  }
  if (isPhoto) {
    pen.fillStyle = 'rgba(0, 0, 0, 0.45)';
    pen.fillRect(0, height * 0.52, width, height * 0.48);
  }

  const isHebrew = /[\u0590-\u05ff]/.test(headline);
  pen.direction = isHebrew ? 'rtl' : 'ltr';
  pen.textAlign = isHebrew ? 'right' : 'left';
  const start = isHebrew ? width - unit * 8 : unit * 8;
  const room = width - unit * 16;
  pen.fillStyle = isPhoto ? '#ffffff' : ink;
  let at = height * 0.6;
  at = write(pen, headline, { size: unit * 9, weight: 800, start, at, room, lines: 3 });
  if (line) write(pen, line, { size: unit * 4.2, weight: 500, start, at: at + unit * 2, room, lines: 3 });
  return board.toBuffer('image/png');
}

interface Scene {
  width: number;
  height: number;
  unit: number;
  accent: string;
  ink: string;
  seed: number;
}

/** Shapes that look roughly like loaves. */
function shapes(pen: SKRSContext2D, { width, height, unit, accent, ink, seed }: Scene) {
  const count = 1 + (seed % 3);
  for (let at = 0; at < count; at++) {
    const [x, y] = [unit * (26 + at * 24 + (seed % 5) * 3), unit * (26 + ((seed + at) % 3) * 5)];
    const size = unit * (20 - at * 3);
    pen.fillStyle = accent;
    pen.globalAlpha = 0.92 - at * 0.18;
    pen.beginPath();
    pen.ellipse(x, y, size, size * 0.66, -0.2, 0, Math.PI * 2);
    pen.fill();
    pen.strokeStyle = '#ffffff';
    pen.lineWidth = unit * 1.4;
    for (const step of [-0.4, 0, 0.4]) {
      pen.beginPath();
      pen.moveTo(x + size * (step - 0.12), y - size * 0.32);
      pen.lineTo(x + size * (step + 0.12), y + size * 0.3);
      pen.stroke();
    }
  }
  pen.globalAlpha = 0.12;
  pen.fillStyle = ink;
  pen.fillRect(0, height * 0.94, width, height * 0.06);
  pen.globalAlpha = 1;
}

interface Lines {
  size: number;
  weight: number;
  start: number;
  at: number;
  room: number;
  lines: number;
}

/** Writes a text and returns where the next one can begin. */
function write(pen: SKRSContext2D, text: string, { size, weight, start, at, room, lines }: Lines) {
  pen.font = `${weight} ${size}px Inter, Heebo`;
  const rows = [''];
  for (const word of text.trim().split(/\s+/)) {
    const longer = `${rows.at(-1)} ${word}`.trim();
    if (pen.measureText(longer).width <= room) rows[rows.length - 1] = longer;
    else rows.push(word);
  }
  for (const row of rows.slice(0, lines)) {
    pen.fillText(row, start, at);
    at += size * 1.2;
  }
  return at;
}
