import { expect, test } from 'vitest';
import { newCard, type WorkKind } from '../board/card.ts';
import { siteAddresses } from './addresses.ts';
import { onTile, openProducts, typeOfAddress } from './products.ts';

const site = siteAddresses({ origin: 'https://home.example', second: '' });
const card = (...urls: string[]) => ({
  ...newCard({
    id: 'c1',
    parentRun: '',
    run: 'r',
    who: '',
    agent: '',
    name: '',
    goal: 'A *page* for cakes',
    state: 'done',
    status: '',
    conversation: '',
    at: 0,
  }),
  made: urls.map((url) => ({ url, title: '', kind: 'page' as const })),
  answer: 'All done.',
});

const order = (kind: WorkKind, ...urls: string[]) =>
  openProducts(site)
    .of(card(...urls), kind)
    .map(({ url }) => url);

test('the result that was asked for comes first, a page that was only read last', () => {
  const [page, picture, read] = ['https://home.example/p/cakes', '/api/uploads/a.png', 'https://news.test/x'];
  expect(order('site', read, picture, page, `${page}/`)).toEqual([page, picture, 'text:c1', read]);
  expect(order('image', page, picture)).toEqual([picture, page, 'text:c1']);
});

test('results are named for the owner', () => {
  const products = openProducts(site);
  const nameOf = (url: string, title = '') =>
    products.titleOf({ url, title, type: typeOfAddress(url), goal: 'A *page* for cakes' });
  expect([
    nameOf('/api/uploads/x.docx', 'landing_page--final.docx'),
    nameOf('/api/uploads/0123456789abcdef.docx'),
    nameOf('https://www.news.test/story'),
    nameOf('https://home.example/apps/a1/editor'),
  ]).toEqual(['landing page final', 'A page for cakes', 'news.test', 'Open the app']);
});

test('a video that is still frames shows as a reel, and a film with a picture behind it', () => {
  const { of } = openProducts(site);
  const tileOf = (...urls: string[]) => {
    const made = card(...urls);
    return onTile(made, 'video', of(made, 'video'));
  };
  expect(tileOf('/api/uploads/1.png', '/api/uploads/2.png')).toMatchObject({
    type: 'reel',
    reel: ['/api/uploads/1.png', '/api/uploads/2.png'],
  });
  expect(tileOf('/api/uploads/1.png', '/api/uploads/a.mp4')).toMatchObject({
    url: '/api/uploads/a.mp4',
    poster: '/api/uploads/1.png',
  });
});
