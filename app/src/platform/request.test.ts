import type { RequestListener } from 'node:http';
import { expect, test } from 'vitest';
import { withBusiness } from './business-scope.ts';
import { request, requestAddress, requestOutside, type RequestOptions } from './request.ts';
import { received, startPlatform, startServer } from './test-platform.ts';

/** Redirects "/302?<address>" to that address. Answers all other requests with a description of themselves. */
const leadOrMirror: RequestListener = async (request, response) => {
  const [, status, location] = /^\/(\d+)\?(.*)/.exec(request.url ?? '') ?? [];
  if (status) response.writeHead(Number(status), { location }).end();
  else response.end(JSON.stringify(await received(request)));
};

async function twoSites() {
  return { platform: await startPlatform(leadOrMirror), other: await startServer(leadOrMirror) };
}

const ours = { cookie: 'qve2_session=s3cret', 'x-business-id': 'b1', authorization: 'Bearer t' };

/** Sends a request. Returns its method, its body and those of `ours` that arrived as headers, or else the status. */
async function arrival(target: string, options: RequestOptions = {}, send = request) {
  const headers = { Authorization: 'Bearer t' };
  const answer = await withBusiness('b1', () => send(target, { headers, ...options }));
  if (!answer.ok) return answer.status;
  const got = (await answer.json()) as Awaited<ReturnType<typeof received>>;
  return [got.method, got.body, ...Object.keys(ours).filter((name) => name in got.headers)];
}

const all = Object.keys(ours);
const change = { method: 'POST', json: { a: 1 } };

test('session and business go to the platform only', async () => {
  const { platform, other } = await twoSites();
  expect(await arrival(`${platform}/x`, {}, requestAddress)).toEqual(['GET', '', ...all]);
  expect(await arrival('/x', { business: false })).toEqual(['GET', '', 'cookie', 'authorization']);
  expect(await arrival(`${other}/x`, {}, requestAddress)).toEqual(['GET', '', 'authorization']);
  expect(await arrival(`${platform}/x`, {}, requestOutside)).toEqual(['GET', '', 'authorization']);
});

test('a redirect on the platform keeps everything, and never turns a change into a reading unasked', async () => {
  await twoSites();
  expect(await arrival('/302?/x')).toEqual(['GET', '', ...all]);
  expect(await arrival('/307?/x', change)).toEqual(['POST', '{"a":1}', ...all]);
  expect(await arrival('/303?/x', change)).toEqual(['GET', '', ...all]);
  expect(await arrival('/302?/x', change)).toBe(302);
  expect(await arrival('/302?/x', { follow: false })).toBe(302);
  expect(await arrival(`${'/307?'.repeat(11)}/x`)).toBe(307);
});

test('another site is only read from, without our headers, also when it leads back', async () => {
  const { platform, other } = await twoSites();
  expect(await arrival(`/302?${other}/x`)).toEqual(['GET', '']);
  expect(await arrival(`/302?${other}/302?${platform}/x`)).toEqual(['GET', '']);
  expect(await arrival(`/303?${other}/x`, change)).toEqual(['GET', '']);
  expect(await arrival(`/307?${other}/x`, change)).toBe(307);
  expect(await arrival('/302?data:,{}')).toBe(302);
});

test('a name that leads into the owner’s network by now gets no request that stays outside', async () => {
  const { platform, other } = await twoSites();
  const judged = `${other.replace('127.0.0.1', 'localhost')}/x`;
  expect(await arrival(judged, {}, requestOutside)).toEqual(['GET', '', 'authorization']);
  const refused = { cause: { message: "localhost lies in the owner's own network" } };
  await expect(requestOutside(judged, { staysOutside: true })).rejects.toMatchObject(refused);
  expect((await requestOutside(`${platform}/x`, { staysOutside: true })).ok).toBe(true);
});
