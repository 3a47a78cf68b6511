import { expect, test, vi } from 'vitest';

vi.stubGlobal('location', { origin: 'http://team.example', search: '', hostname: 'team.example' });
const { fileNameFrom, isPage, ownPath, platformRel } = await import('./addresses.ts');

test('only files of the platform are read, by the page’s own origin', () => {
  const own = '/api/agents/files/a/b.pdf?v=1';
  expect([own, `${own}#page=2`, `https://platform.zevovozo.example${own}`].map(ownPath)).toEqual([
    own,
    own,
    own,
  ]);
  expect(
    [`https://elsewhere.example${own}`, '/api/agents/files/', '/api/agents/x', 'http://['].map(ownPath),
  ).toEqual(['', '', '', '']);
  expect(platformRel('https://www.platform.zevovozo.example/api/uploads/a.png')).toBe('/api/uploads/a.png');
  expect(['/a/b.html', '/a/b?preview=1', '/a/b?preview=10', '/a/b.pdf'].map(isPage)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

const stored = `attachment; filename="agent_code_${'0f'.repeat(16)}_Price list.pdf"`;

test.each([
  [stored, 'Prices: "2026"', '/x/1.pdf', 'Prices 2026.pdf'],
  [stored, '', '/x/1.pdf', 'Price list.pdf'],
  [`${stored}; filename*=UTF-8''%D7%9E%D7%97%D7%99%D7%A8.pdf`, '', '/x/1.pdf', 'מחיר.pdf'],
  [`attachment; filename="${'ab'.repeat(12)}.pdf"`, '', '/x/1.pdf', 'file.pdf'],
  ['', '', '/x/1', 'file'],
])(
  'a file that is sent as %j and known as %j is saved by its readable name',
  (disposition, name, path, saved) => {
    expect(fileNameFrom(disposition, name, path)).toBe(saved);
  },
);
