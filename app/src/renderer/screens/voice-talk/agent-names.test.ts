import { expect, test } from 'vitest';
import { agentName, agentRole } from './agent-names.ts';

test('a job title behind the name becomes an area of work, a name never does', () => {
  expect(agentName('דנה · מנהל צוות')).toBe('דנה · ניהול הצוות');
  expect(agentName('מנהל צוות')).toBe('מנהל צוות');
  expect(agentName('Dana · constructor')).toBe('Dana · constructor');
  expect(agentRole(' עוזר אישי ')).toBe('סיוע אישי');
});
