import { expect, test, vi } from 'vitest';
import { attach, detach } from './attached-page.ts';
import { followPage } from './page-holder.ts';

const { qv2, page } = vi.hoisted(() => ({
  qv2: {
    previewOpen: vi.fn(async () => ({ ready: false })),
    previewGo: vi.fn(async () => ({})),
    onPreviewState: vi.fn(),
    onPreviewFailed: vi.fn(),
    onPreviewFile: vi.fn(),
    onPreviewReplace: vi.fn(),
  },
  page: { keepOn: vi.fn(), release: vi.fn() },
}));
vi.mock('../../../shared/qv2.ts', () => ({ qv2 }));
vi.mock('../layout/index.ts', () => ({ placedPage: () => page }));
vi.mock('./document-view.ts', () => ({}));
vi.mock('./file-card.ts', () => ({}));

test('the wait for an attached page ends with its own page, a failure, a newer one or its release', async () => {
  followPage();
  const [tellState, tellFailed] = [qv2.onPreviewState, qv2.onPreviewFailed].map((on) => on.mock.calls[0]![0]);
  const stage = (id: string) => ({ id }) as HTMLElement;
  const isKeptOn = (id: string) => expect.poll(() => page.keepOn.mock.lastCall).toEqual([{ id }, 14]);
  const url = 'https://shop.example/';

  const [first, second] = [attach(stage('first'), url), attach(stage('second'), url)];
  tellState({ ready: true }); // this event is still about the previous page
  await isKeptOn('second');
  tellFailed({ url });
  expect([await first, await second]).toEqual([false, false]);

  const third = attach(stage('third'), url);
  await isKeptOn('third');
  detach(stage('another'));
  tellState({ ready: true });
  expect([await third, qv2.previewGo.mock.calls]).toEqual([true, []]);

  const fourth = attach(stage('fourth'), url);
  detach();
  expect([await fourth, qv2.previewGo.mock.calls]).toEqual([false, [['stop']]]);

  qv2.previewOpen.mockRejectedValueOnce(new Error('refused'));
  expect(await attach(stage('fifth'), url)).toBe(false);
  expect(page.keepOn).toHaveBeenCalledTimes(2);
});
