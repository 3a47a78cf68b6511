import { expect, test, vi } from 'vitest';

vi.stubGlobal('location', { origin: 'http://team.example', search: '', hostname: 'team.example' });
vi.stubGlobal('document', { hidden: false });
const { Live } = await import('../page/routes.ts');
const { ingestAgents, ingestOps } = await import('./ingest.ts');
const { UNR, unrCheck, unrRead } = await import('./unread.ts');

const second = (n: number) => new Date(Date.now() - 60_000 + n * 1000).toISOString();

const conversation = (id: string, wrote: number, changed: number, messages_count = 2) => ({
  id,
  title: id,
  is_owner_conversation: true,
  metadata: { source: 'agent_chat' },
  last_user_message_at: second(wrote),
  updated_at: second(changed),
  messages_count,
});

const said = (...roles: string[]) => ({ messages: roles.map((role) => ({ role, content: 'Words' })) });

test('an answer is unread however quickly it came; the owner’s own message is not, nor what has no new message', async () => {
  UNR.since = Date.now() - 3600_000;
  const conversations: Record<string, object> = {
    a: conversation('slow', 0, 10),
    b: conversation('quick', 0, 1),
    c: conversation('own', 0, 1),
  };
  ingestAgents(Object.keys(conversations).map((id) => ({ id, name: id })));
  const agents = Object.keys(conversations).map((id) => ({
    agent: { id },
    events: [{ id, created_at: second(10) }],
  }));
  ingestOps({ agents });
  vi.spyOn(Live, 'conversations').mockImplementation(async (id) => ({ conversations: [conversations[id]] }));
  vi.spyOn(Live, 'messages').mockImplementation(async (_agent, id) =>
    id === 'own' ? said('assistant', 'user') : said('user', 'assistant'),
  );
  await unrCheck();
  expect([...UNR.list.keys()]).toEqual(['slow', 'quick']);

  unrRead('slow', Date.parse(second(10)));
  // the conversation changed because its cost was recorded, not because of a new message
  conversations.a = conversation('slow', 0, 30);
  UNR.checked.clear();
  await unrCheck();
  expect([...UNR.list.keys()]).toEqual(['quick']);
});
