import { beforeEach, expect, test, vi } from 'vitest';
import { setLang } from '../../../words/lookup.ts';
import type { ScreenContext } from '../../host/index.ts';
import { initialsOf } from './marks.ts';
import { mediaKind } from './media-kind.ts';
import { failureText, formatSeconds, formatTime, pickLanguage } from './texts.ts';
import { uploadVersion } from './upload.ts';

vi.stubGlobal('document', { documentElement: {} });

test('times in a video', () => {
  const times = [undefined, 'x', -5, 5, 65.25, 59.96, 600];
  expect(times.map(formatTime)).toEqual(['', '', '0:00.0', '0:05.0', '1:05.3', '1:00.0', '10:00.0']);
  expect(times.map(formatSeconds)).toEqual(['', '', '0:00', '0:05', '1:05.3', '1:00', '10:00']);
  setLang('de');
  expect([formatTime(5), formatSeconds(65.25)]).toEqual(['0:05,0', '1:05,3']);
  setLang('en');
});

test.each([
  ['Too long / ארוך מדי', 'fr', 'Too long'],
  ['ארוך מדי / Too long', 'he', 'ארוך מדי'],
  ['ארוך / מדי', 'en', 'ארוך'],
  ['9/16', 'he', '9/16'],
])('"%s" in %s is "%s"', (text, language, half) => expect(pickLanguage(text, language)).toBe(half));

test('a refusal keeps the platform’s words, any other failure gets the window’s', () => {
  const refused = new Error("Error invoking remote method 'x': Error: Taken / תפוס [qv:409:taken]");
  expect(failureText(refused, 'Sorry')).toBe('Taken');
  expect(failureText(new Error('boom [qv:500:]'), 'Sorry')).toBe('Sorry');
});

test('initials and kinds of files', () => {
  expect(['@studio_north', 'Blue Harbor Cafe', ' ', 'דנה לוי'].map(initialsOf)).toEqual([
    'ST',
    'BH',
    '?',
    'דל',
  ]);
  const kinds = [
    ['clip.MOV', ''],
    ['a.jpg', 'video/mp4'],
    ['photo.JPEG', ''],
    ['a.pdf', 'application/pdf'],
    ['plain', ''],
  ].map(([name = '', type = '']) => mediaKind({ name, type }));
  expect(kinds).toEqual(['video', 'video', 'image', 'other', 'other']);
});

const putChunk = vi.fn();

const session = { upload_url: 'https://cdn.example/api/content/uploads/u1?k=2', chunk_bytes: 4 };
const ctx = {
  qv2: { screen: { putChunk } },
  api: async () => session,
  send: (_call: string, answer: unknown) => answer,
} as unknown as ScreenContext;
const ranges = () => putChunk.mock.calls.map(([, , range]) => range);
const upload = (onProgress?: (share: number) => void) =>
  uploadVersion(ctx, 'item', new File(['0123456789'], 'clip.mp4'), { onProgress });
const accept = async (_path: string, _bytes: Uint8Array, range: string) => ({
  status: 200,
  data: { complete: range.includes('-9/') },
});
beforeEach(() => void putChunk.mockReset().mockImplementation(accept));

test('a file goes up in pieces, in the business it began in', async () => {
  const shares: number[] = [];
  expect(await upload((share) => shares.push(share))).toEqual({ complete: true });
  expect(ranges()).toEqual(['bytes 0-3/10', 'bytes 4-7/10', 'bytes 8-9/10']);
  expect(shares).toEqual([0.4, 0.8, 1]);
  const [path, bytes] = putChunk.mock.calls[1]!;
  expect([path, new TextDecoder().decode(bytes)]).toEqual(['/api/content/uploads/u1?k=2', '4567']);
});

test('it continues where the platform says, and ends with the platform’s reason', async () => {
  putChunk.mockResolvedValueOnce({ status: 409, data: { offset: 4 } });
  await upload();
  expect(ranges()).toEqual(['bytes 0-3/10', 'bytes 4-7/10', 'bytes 8-9/10']);
  putChunk.mockResolvedValueOnce({ status: 413, data: { code: 'quota_full', message: 'Full' } });
  await expect(upload()).rejects.toMatchObject({ status: 413, code: 'quota_full', message: 'Full' });
  putChunk.mockResolvedValue({ status: 200, data: {} });
  await expect(upload()).rejects.toMatchObject({ status: 0, code: 'incomplete' });
  // a lost answer counts as incomplete, not as unknown: sending the file again does no harm
  putChunk.mockRejectedValue(Object.assign(new Error('No answer came'), { code: 'NO_ANSWER' }));
  await expect(upload()).rejects.toMatchObject({ code: 'incomplete', message: '' });
});
