import { expect, test } from 'vitest';
import { readDetail } from '../records.ts';
import { claudeRequest, derive, relevantComments } from './derive.ts';

const version = (number: number, state = 'ready') => ({
  id: `v${number}`,
  number,
  state,
  created_at: `2026-01-0${number}`,
});
const comment = (id: string, on: number, t_seconds: number | null, status = 'open') => ({
  ...{ id, version_id: `v${on}`, version_number: on, t_seconds, status, body: `Body ${id}` },
});
const detailOf = (more: object = {}) =>
  readDetail({
    item: { id: 'item', title: 'Bread', stage: 'review', current_version_id: 'v2' },
    versions: [version(1), version(2)],
    comments: [
      comment('late', 1, 9),
      comment('whole', 1, null),
      comment('fixed', 1, 3, 'addressed'),
      comment('closed', 2, 1, 'resolved'),
      comment('own', 2, 0),
    ],
    ...more,
  });
const nothing = { version: '', comment: '', filter: 'open' } as const;

test('a version shows its own comments and those of earlier ones, by their seconds', () => {
  const { comments, versions } = detailOf();
  const ids = (at: number, filter: 'open' | 'all') =>
    relevantComments(comments, versions[at], filter).map(({ id }) => id);
  expect(ids(1, 'open')).toEqual(['whole', 'own', 'fixed', 'late']);
  expect(ids(1, 'all')).toEqual(['whole', 'own', 'closed', 'fixed', 'late']);
  expect(ids(0, 'all')).toEqual(['whole', 'fixed', 'late']);
  expect(relevantComments(comments, undefined, 'all')).toEqual([]);
});

test('what is on show, approved, failed and on its way', () => {
  const shown = derive(detailOf(), nothing);
  expect([shown.version?.id, shown.openCount, shown.isApprovedHere, shown.failed]).toEqual([
    'v2',
    3,
    false,
    undefined,
  ]);
  expect(derive(detailOf(), { ...nothing, version: 'v1' }).version?.id).toBe('v1');

  const approved = { item: { stage: 'approved', approved_version_id: 'v1' } };
  expect(derive(detailOf(approved), { ...nothing, version: 'v1' }).isApprovedHere).toBe(true);
  expect(derive(detailOf(approved), nothing).isApprovedHere).toBe(false);

  const after = detailOf({ versions: [version(1), version(2, 'failed'), version(3, 'processing')] });
  expect(derive(after, nothing)).toMatchObject({
    failed: { id: 'v2' },
    isPending: true,
    version: { id: 'v1' },
  });
  const before = detailOf({ versions: [version(1, 'failed'), version(2)] });
  expect(derive(before, nothing).failed).toBeUndefined();
});

test('the request for Claude names every open comment, by version and second', () => {
  const detail = detailOf();
  const lines = claudeRequest(detail, detail.versions[1]!).split('\n');
  expect(lines[0]).toBe(
    'There are open comments on "Bread" in version 2 in the Zevovozo content hub (id item).',
  );
  expect(lines.slice(3)).toEqual([
    'The comments:',
    'Whole version (Version 1): Body whole',
    '0:09.0 (Version 1): Body late',
    '0:00.0 (Version 2): Body own',
  ]);
});
