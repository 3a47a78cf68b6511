import { expect, test } from 'vitest';
import { b64ToPcm, pcmToB64, resampler } from './pcm.ts';

test('samples survive the way there and back, and an odd byte is dropped', () => {
  const sent = b64ToPcm(pcmToB64(Float32Array.of(0, 0.5, -0.5, 2, -2)));
  expect([...sent].map((sample) => Number(sample.toFixed(2)))).toEqual([0, 0.5, -0.5, 1, -1]);
  expect(b64ToPcm(btoa('abc'))).toHaveLength(1);
});

test('a minute in blocks has the samples of a minute', () => {
  const resample = resampler(44_100);
  let count = 0;
  for (let block = 0; block < 646; block++) count += resample(new Float32Array(4096)).length;
  expect(Math.abs(count - (646 * 4096 * 24_000) / 44_100)).toBeLessThanOrEqual(1);
});
