import { expect, test, vi } from 'vitest';
import type { ScreenContext } from '../../host/index.ts';
import type { HubCalls } from '../routes.ts';
import { makePost, nothingMade } from './new-post.ts';
import { draftKind, draftTitle, draftTrouble, withFiles } from './draft.ts';

const { upload } = vi.hoisted(() => ({ upload: vi.fn() }));
vi.mock('../../kits/social/index.ts', async (load) => ({ ...(await load<object>()), uploadVersion: upload }));

const file = (name: string) => new File(['x'], name);
const [one, two, three, film] = ['1.jpg', '2.jpg', '3.jpg', 'film.mp4'].map(file) as [File, File, File, File];

test('what is written and picked makes a kind of post, a title, or a refusal', () => {
  expect([[], [one], [one, two], [film]].map(draftKind)).toEqual(['text', 'image', 'carousel', 'video']);
  expect(withFiles([film], [one, two])).toEqual([one, two]);
  expect(withFiles([one], [two, film])).toEqual([film]);
  expect(withFiles(Array(19).fill(one), [two, three])).toHaveLength(20);
  const titles = [
    { text: ' First\nsecond', files: [] },
    { text: '', files: [one] },
  ].map(draftTitle);
  expect(titles).toEqual(['First', '1']);
  const troubles = [
    { text: ' ', files: [] },
    { text: 'x', files: [file('a.pdf')] },
    { text: 'x', files: [one] },
  ];
  expect(troubles.map(draftTrouble)).toEqual([
    expect.stringContaining('Write some text'),
    expect.stringContaining('Upload a photo'),
    '',
  ]);
});

test('after a cut connection the next try goes on with the same item, also when the file had arrived', async () => {
  const versions: { id: string; filename: string; state: string }[] = [];
  const arrive = async (_ctx: unknown, _item: string, { name }: File) => {
    versions.push({ id: `v-${name}`, filename: name, state: 'ready' });
    return { version: { id: `v-${name}`, state: 'ready' } };
  };
  upload.mockImplementation(arrive);
  upload
    .mockImplementationOnce(arrive)
    .mockImplementationOnce(async (...given: Parameters<typeof arrive>) => {
      await arrive(...given);
      throw new Error('cut');
    });
  const calls = {
    addItem: vi.fn(async () => ({ id: 'item' })),
    saveCopy: vi.fn(),
    saveSlides: vi.fn(),
    approve: vi.fn(),
    item: async () => ({ versions }),
  };
  const ways = { ctx: {} as ScreenContext, calls: calls as unknown as HubCalls, say: () => {} };
  const made = nothingMade();
  const make = () =>
    makePost(made, { text: 'Hi', files: [one, two, three] }, { platform: 'instagram', business: 'b' }, ways);
  await expect(make()).rejects.toThrow('cut');
  expect(await make()).toBe(true);
  expect(calls.addItem).toHaveBeenCalledTimes(1);
  expect(calls.saveCopy).toHaveBeenCalledTimes(1);
  expect(calls.saveSlides.mock.calls).toEqual([['item', ['v-1.jpg', 'v-2.jpg', 'v-3.jpg']]]);
  expect(calls.approve.mock.calls).toEqual([['item', 'v-1.jpg']]);

  versions[0]!.state = 'failed';
  await expect(make()).rejects.toThrow('The file 1.jpg could not be read');
});
