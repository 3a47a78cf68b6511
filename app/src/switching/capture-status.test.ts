import { expect, test } from 'vitest';
import { captureStatus, type CaptureFacts } from './capture-status.ts';
import type { CrawlStatus } from './core/report.ts';

const address = 'https://shop.example/orders?page=2#row';
const crawl = {
  ...{ active: true, status: 'paused', capture_id: 'c1', origin: 'https://shop.example', current: address },
  ...{ pause_reason: '', visited_urls: [address], remaining_urls: [], settings: {} },
} as unknown as CrawlStatus;
const facts: CaptureFacts = {
  ...{ crawl: undefined, pendingUrl: '', isOpen: true, gaps: ['popup_not_captured'], summary: null },
  visual: { capture_id: 'c1', screens: [] },
};
const ended = { active: false, status: 'completed', capture_id: 'c1', current: address };

test.each<[string, Partial<CaptureFacts>, object]>([
  ['nothing yet', {}, { active: false, status: 'idle' }],
  ['before Start', { pendingUrl: address, summary: ended }, { status: 'login', needs_login: false }],
  ['before Start, its window closed', { pendingUrl: address, isOpen: false }, { needs_login: true }],
  [
    'one that can’t be captured, its window closed',
    { pendingUrl: address, isOpen: false, hindrance: 'source_renews_session' },
    { needs_login: false, hindrance: 'source_renews_session' },
  ],
  ['the last one', { summary: ended }, { status: 'completed', current: 'https://shop.example/orders' }],
  ['a paused one', { crawl }, { needs_login: false, gaps: ['popup_not_captured'], visual: facts.visual }],
  [
    'its window closed',
    { crawl, isOpen: false, pendingUrl: address },
    { status: 'paused', needs_login: true },
  ],
  ['its session over', { crawl: { ...crawl, pause_reason: 'login' } }, { needs_login: true }],
  [
    'opened again to sign in',
    { crawl: { ...crawl, pause_reason: 'login' }, pendingUrl: address },
    { needs_login: false },
  ],
  [
    'its window closed while it ends',
    { crawl: { ...crawl, status: 'stopped' } as CrawlStatus, isOpen: false },
    { status: 'finishing', needs_login: false },
  ],
  ['pictures of another', { crawl: { ...crawl, capture_id: 'c2' } }, { visual: null }],
])('told of a capture: %s', (_case, given, expected) => {
  const status = captureStatus({ ...facts, ...given });
  expect(status).toMatchObject(expected);
  expect(JSON.stringify(status)).not.toContain('page=2'); // query parameters may contain sign-ins and records
});
