import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { openPracticeDevice } from '../../../tests/support/practice-actions.ts';
import { normalizePlan } from './plan/normalize-plan.ts';
import { resolveSources } from './sources.ts';

test('a public source may redirect to another public one, never to a private one', async () => {
  const { profile } = await openPracticeDevice();
  const reached: string[] = [];
  const server = createServer(({ url = '', headers }, response) => {
    reached.push(url);
    const place = { '/clip': 'moved.png?v=2', '/bent': '/private', '/endless': '/endless' }[url];
    if (place) return response.writeHead(302, { location: place }).end();
    response.writeHead(200, { 'content-type': 'image/png; a=b' }).end(`cookie: ${headers.cookie}`);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const plan = normalizePlan({ scenes: [{ kind: 'html', html: 'x', duration: 1 }] });
  const fetched = async (path: string) => {
    const source = site + path;
    const files = await resolveSources(
      { ...plan, assets: new Map([['a', source]]) },
      {
        folder: profile,
        isPublic: (address) => !address.endsWith('/private'),
        localFile: (file) => Promise.reject(new Error(file)),
      },
    );
    return files.get(source)!;
  };
  const file = await fetched('/clip');
  expect([file.endsWith('.png'), readFileSync(file, 'utf8')]).toEqual([true, 'cookie: undefined']);
  await expect(fetched('/bent')).rejects.toThrow(
    `only public https addresses can be fetched: ${site}/private`,
  );
  await expect(fetched('/endless')).rejects.toThrow(/^could not fetch 127\.0\.0\.1:\d+: HTTP 302$/);
  expect(reached).not.toContain('/private');
});
