import { expect, test, vi } from 'vitest';
import type { MakingContext } from '../context.ts';
import { openMaker } from './maker.ts';
import { newBrief, readHistoryItem, readSlideshow } from './records.ts';
import {
  captionOf,
  generationRequest,
  linesOf,
  restoredBrief,
  scheduleOf,
  slideCounts,
  slideFile,
  variation,
  withContentStyle,
} from './rules.ts';
import { slideshowRoutes } from './routes.ts';

test.each([
  [3, 8, '/a/b.PNG?x=1', '03.png'],
  [7, 120, '/a/b.gif', '007.jpg'],
  [1, 0, '/a/b', '01.jpg'],
])('file %i of %i at %s is %s', (position, total, address, name) =>
  expect(slideFile(position, total, address)).toBe(name),
);

test('a slide has a line for each sentence, and numbers stay whole', () => {
  expect(linesOf('First. Second: third? 3.5 left')).toEqual(['First.', 'Second:', 'third?', '3.5 left']);
  expect(linesOf('')).toEqual(['']);
});

test('a long hook ends at a word, without what stood behind it', () => {
  const hook = `${'bread, '.repeat(20)}end`;
  expect(captionOf(readSlideshow({ caption_hook: hook }))).toMatch(/^(bread, )+bread…$/);
  expect(captionOf(readSlideshow({ caption_full: 'x'.repeat(2500) }), 2200)).toHaveLength(2200);
});

test('a time must be a minute away', () => {
  const now = Date.parse('2026-03-01T10:00:00Z');
  const at = (ms: number) => new Date(now + ms).toISOString();
  expect(scheduleOf(false, '')).toBe('');
  expect([scheduleOf(true, '', now), scheduleOf(true, at(30_000), now)]).toEqual([undefined, undefined]);
  expect(scheduleOf(true, at(120_000), now)).toBe('2026-03-01T10:02:00.000Z');
});

test('a story brings its length, device and images', () => {
  const brief = { ...newBrief(), countMode: 'fixed', salesBridge: true };
  const story = { ...brief, ...withContentStyle(brief, 'micro_story') };
  expect(story).toMatchObject({ slideCount: 10, device: 'fictional_story', salesBridge: false });
  const back = { ...story, ...withContentStyle(story, 'storytelling') };
  expect(slideCounts(back)).toEqual([4, 5, 6, 7, 8, 10]);
  const rolled = variation(brief, () => 0.53); // picks micro_story
  expect(rolled).toMatchObject({
    contentStyle: 'micro_story',
    device: 'fictional_story',
    countMode: 'random',
  });
});

test('own texts go along only when some were written', () => {
  const photo = { id: '1', src: 'data:a', name: '', text: ' ', subtext: '' };
  const mode = { enhanced: false, scriptOnly: true };
  const brief = { ...newBrief(), photos: [photo], aiWritesText: false };
  expect(generationRequest(brief, mode)).not.toHaveProperty('slide_texts');
  brief.photos = [photo, { ...photo, text: 'Hi' }];
  expect(generationRequest(brief, mode)).toMatchObject({ slide_texts: [{ text: ' ' }, { text: 'Hi' }] });
});

test('a saved brief comes back with its photos and within its bounds', () => {
  const saved = (params: object, slides: object[] = []) =>
    restoredBrief(readHistoryItem({ id: 's', params, slides }), newBrief());
  expect(saved({ content_style: 'storybook_story', slide_count: 14 }).slideCount).toBe(12);
  expect(saved({ content_style: 'micro_story' }).slideCount).toBe(10);
  expect(saved({ sales_bridge: true, slide_count: 4 })).toMatchObject({ slideCount: 6, salesBridge: true });
  const photos = saved({ slide_images: ['a', 'b'], slide_texts_provided: true }, [
    { text: 'second', source_image: 'b' },
    { text: 'first', source_image: 'a' },
  ]).photos;
  expect(photos.map(({ text }) => text)).toEqual(['first', 'second']);
});

test.each([
  ['takes its place', false, 'new', 0],
  ['leaves another one open that the owner has opened meanwhile', true, 'old', 1],
])('a finished slideshow %s', async (_, isOpened, shown, toasts) => {
  let arrive = (_: object) => {};
  const toast = vi.fn();
  const begun = (_: string, first: object) => first;
  const ctx = {
    ...{ alive: true, newest: () => () => () => true, get: () => Promise.reject(new Error('away')) },
    host: {
      ...{ begun, toast, onLeave() {}, later() {}, asksAbout() {} },
      copyOf: (kind: string, id = '') => ({ id: `${kind}|${id}`, isRecord: !!id, name: () => kind }),
    },
    onLeave() {},
    post: () => new Promise((resolve) => (arrive = resolve)),
  };
  const maker = openMaker(ctx as unknown as MakingContext, {} as HTMLElement);
  maker.state.brief.goal = 'Sell more rye bread';
  const making = maker.generate({ enhanced: false, scriptOnly: false });
  if (isOpened) await maker.load(readHistoryItem({ id: 'old', history_id: 'old' }), false);
  arrive({ history_id: 'new' });
  await making;
  expect(maker.state.show?.historyId).toBe(shown);
  expect(toast).toHaveBeenCalledTimes(toasts);
});

test('the last slide is rewritten as the last, with the graphics that the brief has where the answer was silent', async () => {
  const post = vi.fn(async (_path: string, _body: object) => ({}));
  const show = readSlideshow({ slides: [{ index: 1 }, { index: 2 }] });
  const { rewrite } = slideshowRoutes({ post } as never);
  for (const slide of show.slides)
    await rewrite(show, { ...newBrief(), withGraphics: false }, { ...slide }, 'Shorter');
  expect(post.mock.calls.map(([, body]) => body)).toMatchObject([
    { is_cta: false, with_graphics: false },
    { is_cta: true, with_graphics: false },
  ]);
});
