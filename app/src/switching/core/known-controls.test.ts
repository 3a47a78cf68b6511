import { expect, test } from 'vitest';
import type { Crawl } from './crawl-record.ts';
import { makeKnownControls } from './known-controls.ts';

const at = (path: string, structure = path) => ({ url: `https://shop.example${path}`, structure });
const control = (label: string, place = 1) => ({
  ...{ label, icon: '', kind: 'toggle', selector: `#main > div:nth-of-type(${place}) > button` },
});

test('a control that opens the same on two kinds of page is known on all others; one that differs is clicked there too', () => {
  const { effectOf, note } = makeKnownControls({ pressed: new Map<string, string>() } as Crawl);
  const jump = control('Jump to …');
  expect(note(jump, at('/'), 'menu', ['Kitchen', 'Till'])).toBe(false);
  expect(effectOf(jump, at('/orders'))).toBeUndefined();
  expect(note(jump, at('/orders'), 'menu', ['Till', 'Kitchen', 'Till'])).toBe(true);
  expect(effectOf(jump, at('/users'))).toBe('menu');

  const options = control('Options');
  expect(note(options, at('/orders/1'), 'variant', ['Columns of orders'])).toBe(false);
  expect(effectOf(options, at('/orders/2'))).toBe('variant');
  expect(note(options, at('/users'), 'variant', ['Columns of users'])).toBe(false);
  expect(effectOf(options, at('/groups'))).toBeUndefined();
  expect(effectOf(options, at('/users?order=name', '/users'))).toBe('variant');
});

test('a control whose capture a pause ended is clicked again, earlier ones are not', () => {
  const { effectOf, note, noteInside, forgetLast } = makeKnownControls({
    pressed: new Map<string, string>(),
  } as Crawl);
  const [plan, check, inside] = [
    control('Plan a delivery', 1),
    control('Credit check', 2),
    control('Shops', 3),
  ];
  note(plan, at('/orders'), 'modal', ['Date']);
  note(check, at('/orders'), 'modal', ['Limit']);
  noteInside(inside, at('/orders'), 'modal', ['Corner shop']);
  expect(effectOf(inside, at('/orders'))).toBe('modal');
  forgetLast();
  expect([plan, check, inside].map((one) => effectOf(one, at('/orders')))).toEqual([
    ...['modal', undefined, undefined],
  ]);
  expect(note(check, at('/orders'), 'modal', ['Limit'])).toBe(false);
});

test('the menus in the rows of a list count as the same, unless they differ', () => {
  const { effectOf, note } = makeKnownControls({ pressed: new Map<string, string>() } as Crawl);
  for (const row of [1, 2]) note(control('…', row), at('/orders'), 'menu', ['Copy', 'Edit']);
  expect(effectOf(control('…', 3), at('/orders'))).toBe('menu');
  const ofOrder = (id: number) => ({ ...control('⋮'), selector: `#order-${id} > a` });
  for (const id of [117, 118]) note(ofOrder(id), at('/orders'), 'menu', ['Copy', 'Edit']);
  expect(effectOf(ofOrder(119), at('/orders'))).toBe('menu');
  const edit = (id: number) => ({
    ...control(`Quick edit “Bread ${id}”`),
    selector: `#post-${id} > td > div > button`,
  });
  for (const id of [1, 2, 3]) {
    expect(effectOf(edit(id), at('/posts'))).toBeUndefined();
    note(edit(id), at('/posts'), 'variant', [`Bread ${id - 1}`]);
  }
  expect(effectOf(edit(4), at('/posts'))).toBe('variant');
  expect(effectOf(edit(4), at('/pages'))).toBeUndefined();
  const cell = (row: number, column: number) => ({
    ...control(`Shop ${row * column}`),
    selector: `table > tbody > tr.row:nth-of-type(${row}) > td:nth-of-type(${column})`,
  });
  for (const row of [1, 2, 3])
    note(cell(row, 1), at('/shops'), `navigate:https://shop.example/shops/${row}`, []);
  expect(effectOf(cell(4, 1), at('/shops'))).toBe('navigate:https://shop.example/shops/{id}');
  expect(effectOf(cell(4, 2), at('/shops'))).toBeUndefined();
  for (const row of [1, 2, 3])
    note(cell(row, 3), at('/shops'), `frame:https://shop.example/shops/${row}`, []);
  expect(effectOf(cell(4, 3), at('/shops'))).toBe('frame:https://shop.example/shops/{id}');
  const contact = (id: number) => ({ ...control(`Guest ${id}`), tag: 'tr', selector: `#contact${id}` });
  for (const id of [1, 2, 3])
    note(contact(id), at('/contacts'), `frame:https://shop.example/contacts?id=${id}`, []);
  expect(effectOf(contact(4), at('/contacts'))).toBe('frame:https://shop.example/contacts?id={id}');
  for (const row of [1, 2]) note(control('Open', row), at('/orders'), `navigate:/orders/${row}`, []);
  expect(effectOf(control('Open', 3), at('/orders'))).toBeUndefined();
});

test('the buttons above text fields count as the same, but "Save" differs for each form', () => {
  const { effectOf, note } = makeKnownControls({ pressed: new Map<string, string>() } as Crawl);
  const above = (label: string, form: string) => ({
    ...{ label, icon: '', kind: 'button', selector: `#${form}-form > p > div.tools > button` },
  });
  for (const label of ['Bold', 'Save'])
    for (const form of ['order', 'note']) note(above(label, form), at(`/${form}s/new`), 'none', []);
  expect(effectOf(above('Bold', 'page'), at('/pages/new'))).toBe('none');
  expect(effectOf(above('Save', 'page'), at('/pages/new'))).toBeUndefined();
});
