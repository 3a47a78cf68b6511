import { expect, test } from 'vitest';
import { ingestAgents, ingestOps } from '../live-model/ingest.ts';
import { feedItems } from './feed-items.ts';

test('a step is in progress only while its agent is at work, and an end needs no words beside its state', () => {
  const event = { id: 'e', event_type: 'tool_started', title: 'Baking', created_at: '2026-03-01T11:58' };
  const end = { id: 'f', event_type: 'run_completed', created_at: '2026-03-01T11:57' };
  const feedOf = (runs: object[]) => {
    ingestOps({ agents: [{ agent: { id: 'a' }, runs, events: [event, end] }] });
    return feedItems().map(({ text, st }) => [text, st]);
  };
  ingestAgents([{ id: 'a', name: 'Ada' }]);
  expect(feedOf([{ id: 'r', status: 'running' }])).toEqual([
    ['Baking', 'live'],
    ['', 'done'],
  ]);
  expect(feedOf([])).toEqual([
    ['Baking', 'done'],
    ['', 'done'],
  ]);
});
