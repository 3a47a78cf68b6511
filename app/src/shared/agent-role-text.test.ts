import { expect, test } from 'vitest';
import {
  agentDescriptionText,
  agentNameText,
  agentRoleText,
  agentTextSnapshot,
  agentTextToSave,
  deepAgentRoleText,
  withAgentRoleText,
  withAgentsRoleText,
} from './agent-role-text.ts';

const [title, area] = ['מנהל תפעול', 'תפעול'];

test.each([
  [agentRoleText, ` ${title} `, area],
  [agentRoleText, ` ${title} בכיר`, ` ${title} בכיר`],
  [agentRoleText, null, null],
  [agentNameText, `Dan · ${title} · Bakery`, `Dan · ${area} · Bakery`],
  [agentNameText, `${title} · Bakery`, `${title} · Bakery`],
  [agentNameText, `Dan·${title}`, `Dan·${title}`],
  [agentDescriptionText, `${title} — orders — ${title}`, `${area} — orders — ${title}`],
  [agentDescriptionText, title, area],
  [agentDescriptionText, ` — ${title}`, ` — ${title}`],
  [agentDescriptionText, `${title} - orders`, `${title} - orders`],
])('only a whole title in its place is mapped: %#', (map, given, shown) => {
  expect(map(given)).toBe(shown);
});

test('what is shown is never saved in place of what was stored', () => {
  const plain = { name: 'Dan', role: 'Baker' };
  expect(withAgentsRoleText([plain])[0]).toBe(plain);
  expect(agentTextSnapshot(plain)).toBeNull();

  const shown = withAgentRoleText(withAgentRoleText({ name: 'Dan', role: title }));
  expect(JSON.stringify(shown)).toBe(JSON.stringify({ name: 'Dan', role: area }));
  const snapshot = agentTextSnapshot(shown);
  expect(agentTextToSave(snapshot, 'role', ` ${area} `)).toBe(title);
  expect(agentTextToSave(snapshot, 'role', 'Baker')).toBe('Baker');
  expect(agentTextToSave(null, 'role', area)).toBe(area);
});

test('a whole answer is copied only where it changes, down to twelve levels', () => {
  const nested = (levels: number): object => (levels ? { in: nested(levels - 1) } : { role: title });
  const answer = { messages: [{ role: 'user', text: title }], agents: [{ role: title }], at: new Date() };
  const shown = deepAgentRoleText(answer);
  expect(shown.messages).toBe(answer.messages);
  expect(agentTextSnapshot(shown)).toBeNull();
  expect(agentTextSnapshot(shown.agents[0])).toMatchObject({
    shown: { role: area },
    stored: { role: title },
  });
  expect(JSON.stringify(deepAgentRoleText(nested(12)))).not.toContain(title);
  expect(JSON.stringify(deepAgentRoleText(nested(13)))).toContain(title);
});
