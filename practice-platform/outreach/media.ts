// Files that customers have sent on WhatsApp. Some have another type than their name says, and some have expired.
import { newPainting } from '../media/painting.ts';
import { sampleClip } from '../media/sample-clip.ts';
import { speechFile } from '../media/speech.ts';
import { Refusal, type Reply } from '../server/routes.ts';
import { pdf } from './reports.ts';

const files: Record<string, [type: string, make: () => unknown]> = {
  'cake.png': ['image/png', cake],
  'voice.wav': ['audio/wav', () => speechFile('Hi! Can I pick up the cake at four instead of three?')],
  'loaf.webm': ['video/webm', () => sampleClip()],
  'order.pdf': ['application/pdf', () => pdf(['Order for Friday', '2 x challah', '1 x rye, sliced'])],
  'page.html': [
    'text/html',
    () => '<!doctype html><script>top.document.title = "taken over"</script>You are invited!',
  ],
};

export async function sentMedia(name: string): Promise<Reply> {
  const [type, make] = files[name] ?? [];
  if (!type || !make) throw new Refusal(410, 'This file has expired on WhatsApp');
  return { headers: { 'content-type': type }, body: await make() };
}

function cake() {
  const { box, png } = newPainting(480, 360, 0xf6e3d0);
  box(90, 300, 300, 16, 0xd8d8dc, 8);
  box(110, 190, 260, 112, 0xc98a3d, 14);
  box(110, 180, 260, 40, 0xfff6ea, 18);
  box(160, 100, 160, 90, 0xb8506b, 12);
  box(160, 92, 160, 32, 0xfff6ea, 14);
  for (const x of [190, 236, 282]) {
    box(x, 52, 10, 42, 0x5566c9, 3);
    box(x + 1, 36, 8, 14, 0xf2a93b, 4);
  }
  return png();
}
