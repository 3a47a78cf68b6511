import { expect, test } from 'vitest';
import { siteAddresses } from './addresses.ts';

const site = siteAddresses({ origin: 'https://www.home.example', second: 'second.example' });

test.each([
  ['https://home.example/apps/a1/editor', true],
  ['https://home.example/', false],
  ['https://home.example/pricing?plan=1', false],
  ['https://home.example/pricing-for-bakers', true],
  ['https://home.example/api/agents/agent-1/runs', false],
  ['https://home.example/api/agents/files/plan.docx', true],
  ['https://home.example/api/uploads/picture', false],
  ['/api/uploads/picture.png', true],
  ['/api/agents/files/agent_code_1.py', false],
  ['/api/agents/files/agent_code_logo.png', true],
  ['https://fonts.googleapis.com/css', false],
  ['http://localhost:4000/shop', false],
])('%s is a result: %s', (address, is) => expect(site.isResult(address)).toBe(is));

test('a text gives its whole addresses, each once', () => {
  const text =
    'See https://shop.test/menu. Again: https://shop.test/menu, https://shop.te/api/ and https://shop and https://known.test/x!';
  expect(site.resultsIn(text, [{ url: 'https://known.test/x' }]).map(({ url }) => url)).toEqual([
    'https://shop.test/menu',
  ]);
});

test('where an address lies and how it is opened', () => {
  expect([
    site.isOurs('/apps/a'),
    site.isOurs('https://shop.second.example/'),
    site.isOurs('https://nothome.example'),
    site.path('https://home.example/api/uploads/a.png?v=1'),
    site.path('https://home.example/apps/a1'),
    site.absolute('/apps/a1/editor/files?tab=2'),
  ]).toEqual([
    true,
    true,
    false,
    '/api/uploads/a.png?v=1',
    'https://home.example/apps/a1',
    'https://www.home.example/apps/a1/preview?tab=2',
  ]);
});
