import { expect, test } from 'vitest';
import { whatsAppAccounts } from './whatsapp-accounts.ts';

test('of two accounts renamed at once both names are told, whichever answer comes last', async () => {
  const held = { a: '', b: '' };
  const numbers = () =>
    Object.entries(held).map(([id, account_alias]) => ({ phone_number_id: id, waba_id: id, account_alias }));
  let late = () => {};
  const accounts = whatsAppAccounts(async (path, { body } = {}) => {
    const account = path.includes('/a/') ? 'a' : 'b';
    if (body) held[account] = (body as { alias: string }).alias;
    const answer = { numbers: numbers() };
    if (body && account === 'a') await new Promise<void>((done) => (late = done));
    return answer;
  });
  const first = accounts.saveProfile('a', { alias: 'Shop', description: '' });
  await accounts.saveProfile('b', { alias: 'Catering', description: '' });
  late();
  expect((await first)?.map(({ account_alias }) => account_alias)).toEqual(['Shop', 'Catering']);
});
