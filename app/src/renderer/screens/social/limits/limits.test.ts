import { expect, test, vi } from 'vitest';
import {
  carouselMax,
  firstFormat,
  formatRefusal,
  loadLimits,
  networkAllows,
  readCatalog,
} from './catalog.ts';
import { formatBytes, formatLength, mediaProblems } from './media-check.ts';
import type { MediaFacts } from './media-facts.ts';

const catalog = readCatalog({
  platforms: [
    {
      id: 'instagram',
      post: { kinds: ['video', 'image'] },
      reel: { kinds: ['video'] },
      blocked: { story: { he: 'אין סטורי' }, text: 'Never text / בלי טקסט' },
      carousel_max: 10,
      limits: {
        post: {
          video: { formats: ['MP4', '.mov'], max_s: 60, min_s: 3, max_bytes: 300e6, ratios: [0.8, 1.91] },
          image: { formats: ['jpg', '.PNG'], ratios: [0.8, 1.91] },
        },
        reel: { video: { formats: [], max_s: 90 } },
      },
    },
    { id: 'tiktok', post: {}, carousel_max: 20 },
    { id: 'threads', post: { kinds: [] } },
  ],
});

const facts = (given: Partial<MediaFacts>): MediaFacts => ({
  ...{ name: 'clip.mp4', ending: 'mp4', media: 'video', size: 1000, seconds: 20, width: 1000, height: 1000 },
  ...given,
});
const image = { media: 'image', seconds: undefined } as const;
const check = (given: Partial<MediaFacts>, kind = 'video') =>
  mediaProblems(facts(given), catalog, { platforms: ['instagram', 'tiktok', 'discord'], kind }).map(
    ({ text }) => text,
  );

test.each<[string, Partial<MediaFacts>, string, (string | RegExp)[]]>([
  ['one format is enough', { seconds: 75 }, 'video', []],
  ['half a second is let through', { seconds: 90.4 }, 'video', []],
  ['the first format says why', { seconds: 95 }, 'video', [/up to 1:00. This one is 1:35/]],
  ['jpeg is jpg', { ...image, ending: 'jpeg' }, 'image', []],
  ['a list may be written any way', { ...image, ending: 'png' }, 'image', []],
  [
    'a phone’s photo',
    { ...image, ending: 'heic' },
    'image',
    [/does not take HEIC files. Save the photo as JPG/],
  ],
  [
    'a tall picture',
    { ...image, ending: 'jpg', width: 1080, height: 1920 },
    'image',
    [/does not fit Instagram \(9:16\)/],
  ],
  ['a frame without a name', { ...image, ending: 'jpg', width: 700, height: 1000 }, 'image', [/700×1000/]],
  [
    'another kind of file',
    { ...image, ending: 'jpg' },
    'video',
    ['This content is a video, and the file is an image.'],
  ],
  ['no file for a text', {}, 'text', ['A text post goes out with no file.']],
  ['what is neither passes on', { media: 'other', ending: 'pdf' }, 'video', []],
])('before an upload: %s', (_, given, kind, texts) => {
  expect(check(given, kind)).toEqual(
    texts.map((text) => (typeof text === 'string' ? text : expect.stringMatching(text))),
  );
});

test('formats and kinds that a network takes', () => {
  expect(formatRefusal(catalog, 'instagram', 'post', 'video')).toBe('');
  expect(formatRefusal(catalog, 'instagram', 'story', 'video')).toBe('אין סטורי');
  expect(formatRefusal(catalog, 'instagram', 'post', 'text')).toBe('Never text');
  expect(formatRefusal(catalog, 'instagram', 'reel', 'image')).toBe(
    'Instagram does not take an image as a Reel.',
  );
  expect(firstFormat(catalog, 'instagram', 'carousel')).toBeUndefined();
  expect(
    ['instagram', 'tiktok', 'threads', 'discord'].map((id) => networkAllows(catalog, id, 'text')),
  ).toEqual([false, true, false, false]);
  expect(formatRefusal(catalog, 'discord', 'post', 'text')).toBe('');
  expect(networkAllows(undefined, 'discord', 'text')).toBe(true);
  expect(carouselMax(catalog, ['instagram', 'tiktok'])).toBe(10);
  expect(carouselMax(catalog, ['discord'])).toBe(20);
});

test('sizes and lengths', () => {
  expect([0, 999, 300e6, 1.5e9, 1.96e9, 4e9].map(formatBytes)).toEqual([
    ...['1 KB', '1 KB', '300 MB', '1.5 GB', '2 GB', '4 GB'],
  ]);
  expect([-1, 59.6, 90, 3725].map(formatLength)).toEqual(['0:00', '1:00', '1:30', '1:02:05']);
});

test('the catalog is asked for once, and again after a failure', async () => {
  const load = vi.fn(async () => ({ platforms: [] as unknown[] }));
  load.mockRejectedValueOnce(new Error('offline'));
  expect(await Promise.all([loadLimits(load), loadLimits(load)])).toEqual([undefined, undefined]);
  expect(await Promise.all([loadLimits(load), loadLimits(load)])).toEqual([[], []]);
  expect(await loadLimits(load)).toEqual([]);
  expect(load).toHaveBeenCalledTimes(2);
});
