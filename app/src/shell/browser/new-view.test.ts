import { expect, test } from 'vitest';
import { newView } from './new-view.ts';
import { Session } from './pipe.ts';

test('a view that the browser only lists, without telling of it, is found', async () => {
  const targetInfos: object[] = [{ type: 'page', url: 'http://app/#view-2', targetId: 'other' }];
  const browser = new Session(async ({ method }) => method === 'Target.getTargets' && { targetInfos });
  const add = async () =>
    void targetInfos.push({ type: 'webview', url: 'http://app/#view-2', targetId: 'new' });

  expect(await newView(browser, 'http://app/#view-2', add)).toMatchObject({ targetId: 'new' });
});
