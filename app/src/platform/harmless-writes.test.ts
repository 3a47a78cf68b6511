import { expect, test } from 'vitest';
import { startPracticePlatform } from '../../../practice-platform/index.ts';
import { HARMLESS_ROUTES } from './harmless-writes.ts';
import { changeOf } from './change-register.ts';

test('a change without a name is repeated only after a question, unless it stands in the list', async () => {
  const platform = await startPracticePlatform();
  const routes = await platform.routes();
  await platform.stop();
  const isAsked = (path: string) =>
    changeOf('POST', new URL(path, 'https://a.example'), new Headers(), {})?.effect === 'new';
  const unasked = routes
    .filter((route) => route.startsWith('POST /api/'))
    .map((route) => route.slice('POST '.length).replace('/agent-tandrel/', '/{agent}/'))
    .filter((path) => !/^\/api\/(desktop|switching)\//.test(path) && !isAsked(path));
  expect([...new Set(unasked)].sort()).toEqual([...HARMLESS_ROUTES].sort());
});
