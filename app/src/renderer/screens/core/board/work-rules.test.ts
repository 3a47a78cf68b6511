import { expect, test } from 'vitest';
import { siteAddresses } from '../results/addresses.ts';
import type { MadeFile } from '../routes.ts';
import { kindOfWork, stateOf } from './card.ts';
import { resultsAmong } from './made-files.ts';
import { stepWords } from './step-words.ts';

const site = siteAddresses({ origin: 'https://home.example', second: '' });
const file = (title: string, url = `/api/uploads/${title}`, more: Partial<MadeFile> = {}): MadeFile => ({
  title,
  url,
  kind: 'file',
  tool: '',
  ...more,
});
const urls = (files: MadeFile[]) =>
  resultsAmong(files, { made: [], still: '' }, site).made.map(({ url }) => url.replace('/api/uploads/', ''));

test('tests, earlier versions and generated pictures beside a named video aren’t shown as results', () => {
  const files = [
    file('menu.png', '/api/uploads/new.png'),
    file('menu.png', '/api/uploads/old.png'),
    file('test-frame.png'),
    file('genimg_1.png'),
    file('promo.mp4'),
    file('', 'https://elsewhere.test/article', { kind: 'link' }),
    file('notes.png', undefined, { tool: 'code.python' }),
  ];
  expect(urls(files)).toEqual(['promo.mp4', 'new.png']);
  expect(urls([file('genimg_1.png')])).toEqual(['genimg_1.png']);
  expect(resultsAmong([file('promo.mp4'), file('genimg_1.png')], { made: [], still: '' }, site).still).toBe(
    '/api/uploads/genimg_1.png',
  );
});

test('the kind of work is read from its title, and its state from status and requests', () => {
  expect(
    [
      'A landing page for the bakery',
      'Posts for Instagram',
      'סרטון לחג',
      'Happy customers',
      'Order flour',
    ].map(kindOfWork),
  ).toEqual(['site', 'social', 'video', 'work', 'work']);
  const card = { run: 'r1', who: 'omar', state: 'done', status: '' };
  expect([
    stateOf(card, [{ id: 'a', run_id: 'r1' }]),
    stateOf(card, []),
    stateOf({ ...card, state: 'cancelled' }, []),
    stateOf({ ...card, state: 'working', run: '' }, []),
  ]).toEqual(['waiting', 'done', 'failed', 'queued']);
});

test('tools are told in words', () => {
  const told = (tool: string, arg_detail = '', title = '') =>
    stepWords({ title, message: '', metadata: { tool, arg_detail } });
  expect(told('web.search', 'query: bakeries nearby · 10 results')).toBe(
    'Searching the web: bakeries nearby',
  );
  expect(told('mystery', '', 'Runs mystery.tool')).toBe('');
  expect(told('mystery', '', 'Kneads the dough')).toBe('Kneads the dough');
  expect([told('agent.plan'), told('agent.delegate'), told('agents.find')]).toEqual([
    'Planning the work',
    'Working with the team',
    'Reading what’s known',
  ]);
});
