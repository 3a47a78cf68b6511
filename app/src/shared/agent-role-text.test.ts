import { expect, test } from 'vitest';
import {
  agentDescriptionText,
  agentNameText,
  agentRoleText,
  agentTextSnapshot,
  agentTextToSave,
  withAgentRoleText,
} from './agent-role-text.ts';

const [title, area] = ['מנהל תפעול', 'תפעול'];

test.each([
  [agentRoleText, ` ${title} `, area],
  [agentRoleText, ` ${title} בכיר`, ` ${title} בכיר`],
  [agentRoleText, null, null],
  [agentNameText, `Dan · ${title} · Bakery`, `Dan · ${area} · Bakery`],
  [agentNameText, `${title} · Bakery`, `${title} · Bakery`],
  [agentNameText, `Dan·${title}`, `Dan·${title}`],
  [agentNameText, 'Dana · constructor', 'Dana · constructor'],
  [agentDescriptionText, `${title} — orders — ${title}`, `${area} — orders — ${title}`],
  [agentDescriptionText, title, area],
  [agentDescriptionText, ` — ${title}`, ` — ${title}`],
  [agentDescriptionText, `${title} - orders`, `${title} - orders`],
])('only a whole title in its place is mapped: %#', (map, given, shown) => {
  expect(map(given)).toBe(shown);
});

test('what is shown is never saved in place of what was stored', () => {
  const plain = { name: 'Dan', role: 'Baker' };
  expect(withAgentRoleText(plain)).toBe(plain);
  expect(agentTextSnapshot(plain)).toBeNull();

  const shown = withAgentRoleText(withAgentRoleText({ name: 'Dan', role: title }));
  expect(JSON.stringify(shown)).toBe(JSON.stringify({ name: 'Dan', role: area }));
  const snapshot = agentTextSnapshot(shown);
  expect(agentTextToSave(snapshot, 'role', ` ${area} `)).toBe(title);
  expect(agentTextToSave(snapshot, 'role', 'Baker')).toBe('Baker');
  expect(agentTextToSave(null, 'role', area)).toBe(area);
});
