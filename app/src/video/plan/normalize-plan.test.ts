import { expect, test } from 'vitest';
import { normalizePlan } from './normalize-plan.ts';
import { localSources } from './plan-sources.ts';
import { PlanError, sizeFor } from './video-plan.ts';

const page = { kind: 'html', html: '<p>x', duration: 1 };
const footage = { kind: 'footage', source: '/clips/a.mp4' };
const plan = (more: object = {}) => normalizePlan({ scenes: [page], ...more });
const sceneOf = (more: object) => plan({ scenes: [{ ...footage, ...more }] }).scenes[0];

test('a bare plan gets its usual values', () => {
  expect(plan()).toEqual({
    version: 1,
    title: 'video',
    filename: 'video',
    output_dir: '',
    assets: new Map(),
    aspect: '9:16',
    quality: '1080p',
    fps: 30,
    scenes: [page],
    overlays: [],
    transition: { type: 'cut', duration: 0 },
    voiceover: null,
    music: null,
    captions: null,
    grade: { preset: 'natural' },
    loudness: -14,
    exports: [{ aspect: '9:16', fit: '' }],
  });
  expect(sceneOf({ remove_silences: true, zooms: [{ start: 1, end: 2 }] })).toEqual({
    ...footage,
    in: 0,
    out: null,
    cuts: [],
    remove_silences: { threshold_db: -35, min_silence: 0.45, keep: 0.12 },
    speed: 1,
    zooms: [{ start: 1, end: 2, scale: 1.15, x: 0.5, y: 0.42, ease: 0.25 }],
    fit: '',
    focus_x: 0.5,
    volume: 1,
    mute: false,
  });
});

test('values that are out of bounds or nearly right are corrected', () => {
  const read = (more: object) => plan(more) as unknown as Record<string, unknown>;
  for (const [given, field, expected] of [
    [{ fps: 100 }, 'fps', 60],
    [{ fps: '29.5' }, 'fps', 30],
    [{ fps: 'abc' }, 'fps', 30],
    [{ aspect: '3:4' }, 'aspect', '9:16'],
    [{ loudness: false }, 'loudness', null],
    [{ loudness: null }, 'loudness', -8],
    [{ loudness: -40 }, 'loudness', -30],
    [{ grade: 'none' }, 'grade', 'none'],
    [{ filename: 'My: video.MP4' }, 'filename', 'My video'],
    [{ filename: '../../etc/x' }, 'filename', '.. .. etc x'],
    [{ filename: '?*' }, 'title', 'video'],
    [{ transition: 'fade' }, 'transition', { type: 'fade', duration: 0.4 }],
    [{ transition: { type: 'spin', duration: 1 } }, 'transition', { type: 'cut', duration: 0 }],
    [{ captions: { enabled: false } }, 'captions', null],
    [
      { music: { source: '/a.mp3', offset: 0.1 + 0.2 - 0.3 } },
      'music',
      expect.objectContaining({ offset: 0 }),
    ],
    [{ exports: [] }, 'exports', [{ aspect: '9:16', fit: '' }]],
  ] as const)
    expect(read(given)[field], JSON.stringify(given)).toEqual(expected);
  expect(sceneOf({ in: -3, cuts: [{ start: 1, end: 2 }] })).toMatchObject({
    in: 0,
    cuts: [{ from: 1, to: 2 }],
  });
  expect(plan({ overlays: [{ start: 0, duration: 1, html: 'x' }] }).overlays[0]).toMatchObject({
    kind: 'html',
    transparent: true,
  });
});

test('captions find their words, and no word or font can be more than text', () => {
  const captions = (more: object, rest: object = {}) => plan({ captions: more, ...rest }).captions!;
  expect(captions({}).from).toBe('audio');
  expect(captions({}, { voiceover: { source: '/v.mp3' } }).from).toBe('voiceover');
  const words = [['two', 2, 3], { word: ' one ', start: 0.5, end: 0.5 }, null, ['', 'x', 'y']];
  expect(captions({ words })).toMatchObject({
    from: 'words',
    words: [
      { text: 'one', start: 0.5, end: 0.5 },
      { text: 'two', start: 2, end: 3 },
    ],
  });
  expect(captions({ font: 'Open Sans; Bold!', accent: 'red', color: '#abc' })).toMatchObject({
    font: 'Open Sans Bold',
    accent: '#FFD400',
    color: '#abc',
  });
});

test.each([
  [[], 'the plan needs at least one scene'],
  ['a plan', 'the plan must be an object'],
  [{ version: 2, scenes: [page] }, 'this app renders plan version 1, not 2'],
  [{ scenes: Array(81).fill(page) }, 'at most 80 scenes'],
  [{ scenes: [{ ...page, kind: 'HTML' }] }, 'scenes[0]: kind must be html, footage or image'],
  [{ scenes: [page, { ...page, duration: 1800.5 }] }, 'scenes[1]: an html scene needs a duration in seconds'],
  [{ scenes: [{ ...page, html: ' ' }] }, 'scenes[0]: html is empty'],
  [{ scenes: [{ ...page, html: 'x'.repeat(400_001) }] }, 'scenes[0]: html is longer than 400000 characters'],
  [{ scenes: [{ ...footage, in: 2, out: 2 }] }, 'scenes[0]: out must be after in'],
  [
    { scenes: [{ ...footage, source: 'http://a/b' }] },
    'scenes[0]: source must be an absolute local path, a platform path or an https URL (got "http://a/b")',
  ],
  [{ scenes: [{ ...footage, source: '/a\0b' }] }, 'scenes[0]: malformed source'],
  [{ scenes: [{ ...footage, cuts: [{ from: 1, to: 1 }] }] }, 'scenes[0].cuts[0]: needs from < to (seconds)'],
  [
    { scenes: [{ ...footage, zooms: [{ start: 1 }] }] },
    'scenes[0].zooms[0]: needs start < end (seconds, scene time)',
  ],
  [
    { scenes: [page], overlays: [...Array<object>(81).fill({ start: 0 })] },
    'overlays[0]: needs start >= 0 and duration > 0 (seconds, final timeline)',
  ],
  [{ scenes: [page], captions: { words: [['a', 2, 1]] } }, 'captions.words[0]: a word needs start <= end'],
  [{ scenes: [page], exports: ['1:1', '1:1', '1:1', '1:1', 'x'] }, 'at most 4 exports'],
  [{ scenes: [page], exports: ['3:4'] }, 'exports[0]: aspect must be one of 9:16, 16:9, 1:1, 4:5'],
  [{ scenes: [page], exports: ['9:16', { aspect: '9:16', fit: 'blur' }] }, 'exports: 9:16 twice'],
  [
    { scenes: [page], assets: { '../a.png': '/a.png' } },
    'assets: "../a.png" is not a plain file name (letters, digits, . - _)',
  ],
])('refused: %#', (raw, message) => {
  expect(() => normalizePlan(raw)).toThrow(new PlanError(message));
});

test('each local file is listed once, even if an asset is named "__proto__"', () => {
  const assets: unknown = JSON.parse('{"__proto__": "/b/../b/c.png", "a.mp4": "/clips/a.mp4"}');
  const sources = plan({
    scenes: [footage],
    assets,
    music: { source: 'https://x/y.mp3' },
    voiceover: { source: '/api/uploads/v.mp3' },
  });
  expect(localSources(sources)).toEqual(['/clips/a.mp4', '/b/c.png']);
});

test('sizes are even', () => {
  const sizes = [
    ['9:16', '720p'],
    ['4:5', '1080p'],
    ['3:2', 'x'],
    ['16:9', '4k'],
  ] as const;
  expect(sizes.map(([aspect, quality]) => Object.values(sizeFor(aspect, quality)).join('x'))).toEqual([
    '720x1280',
    '1080x1350',
    '1620x1080',
    '3840x2160',
  ]);
  expect(() => sizeFor('wide')).toThrow('unknown aspect wide');
});
