import { expect, test } from 'vitest';
import type { Folder, Notebook } from '../routes/index.ts';
import { asTree, branches, countIn, folderPath } from './folders.ts';

const folder = (id: string, parent_id = ''): Folder => ({ id, parent_id, name: id });
const ids = (folders: { id: string }[]) => folders.map(({ id }) => id).join(' ');

test('folders in a circle or with a missing parent are shown once, at the top, with their subfolders', () => {
  const tree = asTree([
    folder('a', 'b'),
    folder('b', 'a'),
    folder('below', 'a'),
    folder('lost', 'gone'),
    folder('own', 'own'),
  ]);
  expect(branches(tree).map(({ folder, level }) => `${folder.id}${level}`)).toEqual([
    'a1',
    'below2',
    'b1',
    'lost1',
    'own1',
  ]);
});

test('a folder counts the notebooks of its subfolders, can’t be moved into them, and has a path of at most 20', () => {
  const chain = Array.from({ length: 25 }, (_, at) => folder(`f${at}`, at ? `f${at - 1}` : ''));
  const notebooks = ['f0', 'f0', 'f1', 'f24', ''].map((folder_id) => ({ folder_id }) as Notebook);
  const counts = countIn(chain, notebooks);
  expect([counts.get('f0'), counts.get('f1'), counts.get('f2')]).toEqual([4, 2, 1]);
  expect(folderPath(chain, 'f24')).toHaveLength(20);
  expect(ids(folderPath(chain, 'f2'))).toBe('f0 f1 f2');
  expect(ids(branches(chain, 'f2').map(({ folder }) => folder))).toBe('f0 f1');
});
