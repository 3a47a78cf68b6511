import { expect, test } from 'vitest';
import type { Session } from './browser/pipe.ts';
import { makeNavigation } from './page-navigation.ts';

test('an emptying that arrives after the next load has begun does not bring the old page back', async () => {
  const heard = new Map<string, (event: unknown) => void>();
  const sentTo: string[] = [];
  const view = {
    on: (name: string, listener: (event: unknown) => void) => heard.set(name, listener),
    async send(name: string, { url }: { url: string }) {
      if (name === 'Page.navigate') sentTo.push(url);
      return { loaderId: 'loader' };
    },
  } as unknown as Session;
  const arrive = (url: string) => heard.get('Page.frameNavigated')!({ frame: { url } });
  const navigation = makeNavigation(() => {});
  await navigation.connect(view, 'main', { isOwn: true });
  navigation.setGuard({ mayNavigate: (address) => address.startsWith('https:'), wantsWindow() {} });
  arrive('https://old.example/');

  navigation.load(view, 'about:blank');
  navigation.load(view, 'https://next.example/');
  arrive('about:blank');
  arrive('https://next.example/');
  expect(sentTo).toEqual(['about:blank', 'https://next.example/']);

  arrive('about:blank'); // this time the page itself has loaded the empty page
  expect(sentTo.slice(2)).toEqual(['https://next.example/']);
});

test('a site that an agent drives can’t allow itself what would take the owner’s keyboard', async () => {
  let answerArrives = (_paused: unknown) => {};
  const sent: Record<string, { responseHeaders?: { name: string; value: string }[] }> = {};
  const view = {
    on: (name: string, listener: typeof answerArrives) =>
      void (name === 'Fetch.requestPaused' && (answerArrives = listener)),
    send: async (name: string, values: object) => (sent[name] = values),
  } as unknown as Session;
  await makeNavigation(() => {}).connect(view, 'main', { isOwn: false, besideOwner: true });
  const responseHeaders = [{ name: 'permissions-policy', value: 'fullscreen=*' }];
  answerArrives({ frameId: 'main', request: { url: '' }, responseStatusCode: 200, responseHeaders });
  const [policy, ...others] = sent['Fetch.continueResponse']?.responseHeaders ?? [];
  expect(others).toEqual([]);
  for (const wish of ['fullscreen', 'publickey-credentials-get', 'publickey-credentials-create'])
    expect(policy?.value).toContain(`${wish}=()`);
});
