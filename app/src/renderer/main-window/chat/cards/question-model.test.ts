import { expect, test } from 'vitest';
import { inputRequestFrom, questionInLog, questionKey, waitingMessage } from './question-model.ts';

const here = { agent_id: 'ben', conversation_id: 'c1' };

test('choices come as texts or records, and take their details by label', () => {
  const input_request = {
    question: ' Which? ',
    choices: ['Rye', { value: 'wheat' }, {}, { label: 'Spelt', value: 's', description: 'Own words' }],
    options: [
      { label: 'Rye', description: 'Dark', recommended: true },
      { label: 'Spelt', description: 'Overlaid', recommended: 'yes' },
    ],
  };
  expect(inputRequestFrom({ metadata: { input_request, allow_freeform: false } }, here)).toMatchObject({
    question: 'Which?',
    allow_freeform: false,
    choices: [
      { label: 'Rye', value: 'Rye', description: 'Dark', recommended: true },
      { label: 'wheat', value: 'wheat', description: '', recommended: false },
      { label: 'Spelt', value: 's', description: 'Own words', recommended: false },
    ],
  });
});

test("a message's own words are a question only in a mission, and its event is the same question", () => {
  const ids = { team_mission_input_request_id: 'conn_7' };
  const metadata = { ...ids, source: 'team_mission_input_request' };
  const stored = inputRequestFrom({ content: 'May I?', metadata }, here);
  const told = inputRequestFrom(
    { event_type: 'user_input_requested', message: 'May I', metadata: ids },
    here,
  );

  expect(inputRequestFrom({ content: 'May I?', metadata: ids }, here)).toBeNull();
  expect(stored).toMatchObject({
    question: 'May I?',
    mission_request_id: 'conn_7',
    connection_request_id: '7',
  });
  expect(stored && questionKey(stored)).toBe(told && questionKey(told));
});

test('only a reply to a request closes the newest question', () => {
  const waits = (content: string) => ({ role: 'assistant', content, status: 'awaiting_user_input' });
  const aside = { role: 'user', content: 'By the way' };
  const reply = { ...aside, metadata: { reply_to_team_mission_input_request_id: 'q' } };

  expect(waitingMessage([waits('old'), reply, waits('new'), aside])).toEqual(waits('new'));
  expect(waitingMessage([waits('old'), reply, { role: 'assistant', content: 'Thanks' }])).toBe('closed');
  expect(waitingMessage([aside])).toBeUndefined();
});

test('the log gives the newest question of the run that waits', () => {
  const asks = (...messages: string[]) =>
    messages.map((message) => ({ type: 'user_input_requested', message }));
  const runs = [
    { id: 'other', events: asks('Of another run') },
    { id: 'waits', events: asks('First', 'Second', ' ') },
  ];
  expect(questionInLog(runs, { ...here, run_id: 'waits' })).toMatchObject({
    question: 'Second',
    run_id: 'waits',
  });
  expect(questionInLog(runs, { ...here, run_id: 'unknown' })).toBeNull();
});
