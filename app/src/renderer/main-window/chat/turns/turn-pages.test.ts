import { expect, test } from 'vitest';
import { turnPages } from './turn-pages.ts';

test('a page is one row, with a title only when that says more than its address', () => {
  const visited = [
    ['https://www.mill.example/prices', ' Flour prices '],
    ['https://mill.example/Prices/#rye', 'Again'],
    ['https://mill.example/prices?page=2', 'And again'],
    ['https://mill.example/', 'open_page'],
    ['https://shop.example/cart?id=1', 'http://www.shop.example/cart/'],
    ['not an address', 'not an address'],
    ['', 'Nowhere'],
  ].map(([url = '', title = '']) => ({ url, title, tool: 'open_page' }));
  expect(turnPages(visited).map(({ address, title }) => [address, title])).toEqual([
    ['mill.example/prices', 'Flour prices'],
    ['mill.example', ''],
    ['shop.example/cart', ''],
    ['not an address', ''],
  ]);
});
