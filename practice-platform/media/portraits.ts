// Draws portraits. The same name always gives the same face.
import { newPainting, tint } from './painting.ts';

const SIZE = 240;
const grounds = [0x5566c9, 0x2e7f7a, 0x4e7d3a, 0xa2632a, 0xb8506b, 0x8457b5, 0x3b6f9e, 0x9a7b2f];
const skins = [0xf2cfae, 0xe0ac82, 0xc68d5e, 0x9a6540, 0x6f4630];
const hairs = [0x2b2119, 0x5a3a1f, 0x8c5a2b, 0xc9a45c, 0x1c1c22, 0x7a7a80];

const drawn = new Map<string, Buffer>();

/** "ai_" before the name gives a drawn character, whose eyes look like lamps. */
export function portrait(name: string): Buffer {
  const known = drawn.get(name) ?? draw(name);
  drawn.set(name, known);
  return known;
}

function draw(name: string): Buffer {
  const number = Array.from(name).reduce(
    (sum, letter) => Math.imul(sum ^ letter.charCodeAt(0), 16777619) >>> 0,
    7,
  );
  const pick = (from: number[], by: number) => from[Math.floor((number >>> 11) / by) % from.length]!;
  const isCharacter = name.startsWith('ai_');
  const ground = pick(grounds, 1);
  const skin = isCharacter ? tint(ground, 0.72) : pick(skins, 8);
  const hair = isCharacter ? tint(ground, 0.25) : pick(hairs, 40);
  const { box, png } = newPainting(SIZE, SIZE, tint(ground, 0.35));
  box(20, -60, 200, 200, tint(ground, 0.5), 100);
  box(36, 176, 168, 120, ground, 54);
  box(100, 140, 40, 56, skin, 16);
  const isLong = Math.floor(number / 240) % 2 === 0;
  box(66, 34, 108, isLong ? 142 : 84, hair, 46);
  box(76, 52, 88, 106, skin, 42);
  box(74, 36, 92, 38, hair, 18);
  const eye = isCharacter ? 0xffffff : 0x22242c;
  const size = isCharacter ? 16 : 10;
  for (const x of [102, 138]) box(x - size / 2, 94, size, size, eye, size / 2);
  box(108, 132, 24, 5, isCharacter ? eye : 0xa5524a, 2);
  return png();
}
