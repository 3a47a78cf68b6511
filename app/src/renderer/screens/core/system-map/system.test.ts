import { expect, test } from 'vitest';
import { shownCustomers, withoutNames, writtenNumber, type Customer } from './system.ts';

test.each([
  ['+972521234567', '052-123-4567'],
  ['+97231234567', '03-123-4567'],
  ['+1 (212) 555-0100', '+1 212 555 0100'],
  ['+44 20 7946 0000', '+442079460000'],
])('%s is written %s', (number, written) => expect(writtenNumber(number)).toBe(written));

test.each([
  ['Welcome {{first_name}}!', 'Welcome!'],
  ['{{first_name}}, your cake', 'your cake'],
  ['Ready, {{name}} ?', 'Ready?'],
  ['Your order - {{name}}', 'Your order'],
  ['{{name}} – your order', 'your order'],
  ['A cake - {{name}}!', 'A cake!'],
])('%j without a name', (subject, plain) => expect(withoutNames(subject)).toBe(plain));

test('trials of the time when a system was built are left out', () => {
  const minutes = (count: number, isTest = true) =>
    ({ id: String(count), isTest, at: count * 60_000 }) as Customer;
  const { people, shown } = shownCustomers({
    createdAt: 0,
    customers: [minutes(10), minutes(20), minutes(1, false)],
  });
  expect([people.map(({ id }) => id), shown.map(({ id }) => id)]).toEqual([['1'], ['1', '20']]);
});
