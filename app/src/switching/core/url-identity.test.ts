import { expect, test } from 'vitest';
import { isCloserLabel, isDestructiveLabel, isPagingLabel, isUnsafeUrl } from './safety.ts';
import { hashString, normalizeUrl } from './url-identity.ts';

test('addresses that show one screen have one identity, and those of one kind one template', () => {
  const same = (one: string, other: string) =>
    expect(normalizeUrl(`https://a.example${one}`).normalized).toBe(
      normalizeUrl(`https://a.example${other}`).normalized,
    );
  same('', '/');
  same('/x?b=2&a=1&utm_source=m', '/x?a=1&b=2');
  same('/#/orders', '/#!/orders');
  same('/x#section', '/x');
  const template = (path: string) => normalizeUrl(`https://a.example${path}`).template.slice(17);
  expect(template('/orders/1001/edit')).toBe('/orders/{id}/edit');
  expect(template('/x?id=7&tab=notes')).toBe('/x?id={id}&tab=notes');
  expect([hashString(''), hashString('abc')]).toEqual(['811c9dc5', '1a47e90b']);
});

test('labels and addresses are told apart by the one vocabulary', () => {
  expect(['Delete', 'delete selected', 'מחק הכול'].every(isDestructiveLabel)).toBe(true);
  expect(isDestructiveLabel('deleted items')).toBe(false);
  expect(
    [
      '→ הבא',
      'הבא →',
      'לעמוד הבא',
      'Next »',
      '‹ Previous',
      '5',
      'Go to next page, 2',
      'Show last page',
    ].filter((one) => !isPagingLabel(one)),
  ).toEqual([]);
  expect(['Next steps', 'Save and next', 'Rows per page'].filter(isPagingLabel)).toEqual([]);
  expect(['Cancel', 'ביטול', '×'].filter((one) => !isCloserLabel(one))).toEqual([]);
  expect(['Close deal', 'סגור עסקה'].filter(isCloserLabel)).toEqual([]);
  const unsafe = [
    'https://me@a.example/',
    '/x?Session=1',
    '/logout',
    '/a.pdf',
    'mailto:a@b.example',
    'javascript:x',
  ];
  expect(unsafe.filter((one) => !isUnsafeUrl(one))).toEqual([]);
  expect(['/orders/5/edit', '/users/delete-confirmation'].filter(isUnsafeUrl)).toEqual([]);
});
