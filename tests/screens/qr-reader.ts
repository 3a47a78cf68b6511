// An authenticator app: reads the QR code on the screen and makes its one-time codes.
import { createHmac } from 'node:crypto';
import jsQR from 'jsqr';
import type { PracticeApp } from '../support/practice-app.ts';

/** The text in the QR code of this part of the page. */
export async function readQr({ page }: Pick<PracticeApp, 'page'>, selector: string): Promise<string> {
  const picture = await page.locator(selector).screenshot();
  const { width, height, pixels } = await page.evaluate(
    async (bytes) => {
      const picture = await createImageBitmap(new Blob([Uint8Array.from(bytes)]));
      const { width, height } = picture;
      const canvas = new OffscreenCanvas(width, height).getContext('2d')!;
      canvas.drawImage(picture, 0, 0);
      return { width, height, pixels: [...canvas.getImageData(0, 0, width, height).data] };
    },
    [...picture],
  );
  return jsQR(Uint8ClampedArray.from(pixels), width, height)?.data ?? '';
}

/** A one-time code by RFC 6238, for the secret in an "otpauth:" address. */
export function oneTimeCode(address: string, at = Date.now()): string {
  const secret = new URL(address).searchParams.get('secret') ?? '';
  const bits = [...secret].map((letter) =>
    'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'.indexOf(letter).toString(2).padStart(5, '0'),
  );
  const key = Buffer.from(
    bits
      .join('')
      .match(/.{8}/g)!
      .map((byte) => parseInt(byte, 2)),
  );
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(Math.floor(at / 30_000)));
  const digest = createHmac('sha1', key).update(counter).digest();
  const number = digest.readUInt32BE(digest.at(-1)! & 15) & 0x7fffffff;
  return String(number % 1_000_000).padStart(6, '0');
}
