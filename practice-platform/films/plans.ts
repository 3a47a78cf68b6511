// Plans for videos. The address of a plan contains the whole plan, so that the platform needn't store any.
import { createHash } from 'node:crypto';
import { deflateRawSync, inflateRawSync } from 'node:zlib';

const below = '/api/uploads/plans/';

/** The fields of a render request for a plan: its address and its digest. */
export function servedPlan(plan: object) {
  const text = JSON.stringify(plan);
  return {
    plan_url: `${below}${deflateRawSync(text).toString('base64url')}`,
    plan_sha256: createHash('sha256').update(text).digest('hex'),
  };
}

export const planAt = (name: string) => inflateRawSync(Buffer.from(name, 'base64url'));

const title = (text: string) => `<style>
  body { margin: 0; display: grid; place-items: center; height: 100vh; background: #8c4a1f; color: #fbe8c9; font: 700 8vh/1.2 Heebo, sans-serif }
  p { animation: rise 0.6s ease-out both } @keyframes rise { from { opacity: 0; translate: 0 1em } }
</style><p>${text}</p>`;

/** A title, the footage without its pauses, music, and captions where there is speech. */
export const breadPlan = (footage: string, more: object = {}) => ({
  version: 1,
  title: 'Fresh bread',
  filename: 'fresh-bread',
  quality: '720p',
  fps: 12,
  scenes: [
    { kind: 'html', html: title('Fresh bread'), duration: 1 },
    { kind: 'footage', source: footage, remove_silences: true },
  ],
  transition: { type: 'fade', duration: 0.3 },
  music: { source: '/api/uploads/films/music.mp3' },
  exports: ['16:9'],
  ...more,
});
