import { expect, test } from 'vitest';
import { agentsOf, flawOf, loginsOf, namespaceOf } from './login-rules.ts';

test.each([
  ['My Shop (2) ', 'my-shop--2'],
  ['mill_shop.example', 'mill_shop-example'],
  ['חנות', ''],
])('the site “%s” has the namespace “%s”', (site, namespace) => {
  expect(namespaceOf(site)).toBe(namespace);
});

test('secrets named alike are one login, with the agents of any of them', () => {
  const secrets = Object.entries({
    my_crm_EMAIL: ['a'],
    STRIPE_API_KEY: ['a'],
    My_crm_pass: [],
    my_crm_password: ['a', 'b'],
    shop_user: [],
    _user: [],
    mill_user: ['a'],
    mill_pass: ['a'],
  }).map(([name, agent_ids]) => ({ id: name, name, agent_ids }));
  expect(loginsOf(secrets).map((login) => [login.id, agentsOf(login), flawOf(login)])).toEqual([
    ['my_crm', ['a', 'b'], 'vault_partly_shared'],
    ['My_crm', [], 'vault_no_user'],
    ['shop', [], 'vault_no_password'],
    ['mill', ['a'], undefined],
  ]);
});
