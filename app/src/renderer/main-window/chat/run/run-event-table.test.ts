import { expect, test } from 'vitest';
import { eventKey, handleRunEvent, onRunEvent, onStep, unknownEvents } from './run-event-table.ts';

test('an event goes to its owner, else becomes a step, else is only noted', () => {
  const heard: string[] = [];
  onRunEvent('approval_requested', () => heard.push('card'));
  onStep((_event, words) => heard.push(words));
  expect(() => onRunEvent('approval_requested', () => {})).toThrow('Two owners');

  const novelties = Array.from({ length: 51 }, (_, number) => `novelty_${number}`);
  for (const event_type of ['approval_requested', 'browser_step', ...novelties, 'run_completed']) {
    handleRunEvent({ event_type, message: 'x'.repeat(300) }, { runId: 'run', restored: false });
  }

  expect(heard).toEqual(['card', 'x'.repeat(240)]);
  expect(unknownEvents.map(({ type }) => type)).toEqual(novelties.slice(1));
});

test('an event without an id is known by what it says of itself', () => {
  expect(eventKey({ id: 0, event_type: 'a' })).toBe('0');
  expect(eventKey({ id: '', run_id: 'r', event_type: 'a', metadata: { sequence: 0 } })).toBe('r|a|0|');
});
