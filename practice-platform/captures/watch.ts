// Searches everything that a capture sends, even what is replaced later, for secrets that must never be sent.
import { createCanvas, loadImage } from '@napi-rs/canvas';
import type { Call } from '../server/routes.ts';

type Ink = readonly [red: number, green: number, blue: number];

/** Only planted secrets are written in this colour, so that a picture shows whether they were covered. */
export const secretInk: Ink = [255, 0, 255];
/**
 * Other colours of a colour wheel that also contains the secret colour. A picture with one of them shows the wheel, not
 * a secret.
 */
const besideInk: Ink[] = [
  [255, 0, 128],
  [128, 0, 255],
];

/** This many characters of a secret are searched for, because the app shortens long texts. */
const ENOUGH = 8;
const MOST_INK = 20;

const names: Record<string, string> = { amp: '&', quot: '"', apos: "'", lt: '<', gt: '>' };

/** Decodes the escapes that markup, programs and addresses use for characters. */
const plain = (text: string) =>
  text
    .replace(/\\+u([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)))
    .replaceAll('\\', '')
    .replace(/&(?:amp;)?#(x?)([\da-f]+);/gi, (_, isHex: string, code: string) =>
      String.fromCodePoint(Math.min(parseInt(code, isHex ? 16 : 10) || 0, 0x10ffff)),
    )
    .replace(/&(?:amp;)?(amp|quot|apos|lt|gt);/g, (_, name: string) => names[name]!);

/** Whether a picture contains this colour, even after it was compressed. */
export async function showsInk(picture: Buffer, ink: Ink): Promise<boolean> {
  const image = await loadImage(picture);
  const context = createCanvas(image.width, image.height).getContext('2d');
  context.drawImage(image, 0, 0);
  const { data } = context.getImageData(0, 0, image.width, image.height);
  let found = 0;
  for (let at = 0; at < data.length && found < MOST_INK; at += 4)
    if (ink.every((part, place) => Math.abs(data[at + place]! - part) < 80)) found++;
  return found >= MOST_INK;
}

export function makeWatch() {
  const watched = new Map<string, string[]>();
  const told = new Set<string>();
  return {
    /** From now on searches all that arrives for the beginnings of these secrets, also URL-encoded. */
    watchFor(secrets: string[]) {
      for (const secret of secrets) {
        const start = secret.slice(0, ENOUGH);
        const sent = encodeURIComponent(start);
        watched.set(secret, [start, sent, sent.replaceAll('%20', '+')]);
      }
    },
    /** A text for each secret that was found in what has arrived. It names the upload and the field with the secret. */
    told: () => [...told],
    async lookThrough({ body, path }: Call) {
      const place = path.replace(/.*captures/, '');
      for (const [part, value] of watched.size ? Object.entries(body) : []) {
        const isFile = value instanceof Blob;
        if (isFile && /^image\/(?!svg)/.test(value.type)) {
          const picture = Buffer.from(await value.arrayBuffer());
          const shows = (ink: Ink) => showsInk(picture, ink).catch(() => false); // fails for an unknown format
          const [isShown, ...beside] = await Promise.all([secretInk, ...besideInk].map(shows));
          if (isShown && !beside.some(Boolean)) told.add(`a secret drawn in ${part} of ${place}`);
          continue;
        }
        const text = plain(isFile ? await value.text() : JSON.stringify(value));
        for (const [secret, spellings] of watched)
          if (spellings.some((one) => text.includes(one))) told.add(`${secret} in ${part} of ${place}`);
      }
    },
  };
}
