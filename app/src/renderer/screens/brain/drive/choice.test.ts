import { expect, test } from 'vitest';
import type { DriveItem, DriveListing } from '../routes/index.ts';
import { driveChoice } from './choice.ts';

const item = (id: string, more: Partial<DriveItem> = {}): DriveItem => ({
  id,
  name: id,
  is_folder: false,
  can_import: true,
  size: 1,
  modified: '',
  ...more,
});
const folder = (id: string) => item(id, { is_folder: true });

/** Stands in for a drive. `pages` has each folder's files, page by page. `asked` records which pages were read. */
const drive = (pages: Record<string, DriveItem[][]>) => {
  const asked: string[] = [];
  const list = async ({ folder, page = '' }: DriveListing) => {
    asked.push(folder + page);
    const at = Number(page);
    return { files: pages[folder]?.[at] ?? [], next: pages[folder]?.[at + 1] ? String(at + 1) : '' };
  };
  return { asked, list };
};

test('a folder is gathered with five levels below it, page by page, and none is entered twice', async () => {
  const { asked, list } = drive({
    0: [
      [item('a'), item('picture', { can_import: false })],
      [item('b'), folder('1'), folder('0')],
    ],
    ...Object.fromEntries(
      [1, 2, 3, 4, 5, 6].map((level) => [level, [[item(`file ${level}`), folder(String(level + 1))]]]),
    ),
  });
  const choice = driveChoice(100);
  await choice.addFolder('0', list);
  expect(choice.ids()).toEqual(['a', 'b', 'file 1', 'file 2', 'file 3', 'file 4', 'file 5']);
  expect(asked).toEqual(['0', '01', '1', '2', '3', '4', '5']);
});

test('a choice is never larger than an import may be', async () => {
  const { list } = drive({ 0: [[item('a'), item('b'), item('c')]] });
  const choice = driveChoice(2);
  expect(await choice.addFolder('0', list)).toBe(false);
  expect([choice.ids(), choice.add(item('c')), choice.add(item('a'))]).toEqual([['a', 'b'], false, true]);
});

test('a page that names itself as the next one ends the folder', async () => {
  const choice = driveChoice(100);
  await choice.addFolder('0', async ({ page }) => ({ files: [item(`on ${page}`)], next: '1' }));
  expect(choice.ids()).toEqual(['on ', 'on 1']);
});
