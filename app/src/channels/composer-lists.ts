/** Lists for the message box: documents and contacts to mention, and an agent's skills. An unreadable list is empty. */
import { api } from '../platform/client.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { AnswerOf } from '../shared/channels.ts';
import { cut } from '../shared/cut.ts';
import { route, type Route } from '../shared/platform-path.ts';
import { answer } from './registry.ts';

type Mentions = AnswerOf<'composer:mentions'>;
type Skills = AnswerOf<'composer:skills'>;
type Entry = Record<string, unknown>;

const DOCUMENTS_FRESH_MS = 60_000;
const SKILLS_FRESH_MS = 5 * 60_000;

export function registerComposerListChannels(clock = Date.now) {
  let documents: { at: number; owner?: string; agent: string; docs: Mentions['docs'] } | undefined;
  const skills = new Map<string, { at: number; value: Skills }>();

  async function documentsOf(agent?: string) {
    const owner = loadConfig().owner_id;
    const own = documents?.owner === owner ? documents : undefined;
    if (!agent) return own?.docs ?? [];
    if (own?.agent === agent && clock() - own.at < DOCUMENTS_FRESH_MS) return own.docs;
    const docs = await readDocuments(agent);
    documents = { at: clock(), owner, agent, docs };
    return docs;
  }

  answer('composer:mentions', async (query, agent) => {
    const wanted = cut(text(query).trim().toLowerCase(), 60);
    const [docs, contacts] = await Promise.all([
      documentsOf(agent).catch(none),
      readContacts(wanted).catch(none),
    ]);
    return { docs: docs.filter(({ title }) => title.toLowerCase().includes(wanted)).slice(0, 6), contacts };
  });

  answer('composer:skills', async (agent, lang) => {
    const key = `${loadConfig().owner_id}:${agent}:${lang}`;
    const kept = skills.get(key);
    if (kept && clock() - kept.at < SKILLS_FRESH_MS) return kept.value;
    const [abilities, services] = await Promise.all([
      readAbilities(agent, lang).catch(none),
      readServices(agent).catch(none),
    ]);
    const value = { abilities, services };
    if (abilities.length || services.length) skills.set(key, { at: clock(), value });
    return value;
  });
}

async function readDocuments(agent: string): Promise<Mentions['docs']> {
  const notebooks = entries(await read(route`/api/agents/${agent}/notebooks`, 8000), 'available');
  const docs: Mentions['docs'] = [];
  for (const notebook of notebooks.slice(0, 8)) docs.push(...(await readNotebook(notebook).catch(none)));
  return docs;
}

async function readNotebook(notebook: Entry): Promise<Mentions['docs']> {
  const app = text(notebook.source_app_id || notebook.app_id);
  if (!app) return [];
  const listed = await read(route`/api/kb/notebooks/${text(notebook.id)}/documents`, 8000, {
    'X-App-Id': app,
  });
  return entries(listed, 'documents')
    .slice(0, 80)
    .map(({ id, title, filename, name }) => ({
      id: text(id),
      title: cut(text(title || filename || name).trim(), 120),
      notebook: cut(notebook.title, 80),
    }))
    .filter(({ title }) => title);
}

async function readContacts(wanted: string): Promise<Mentions['contacts']> {
  const found = await read(route`/api/audience/contacts?search=${wanted}&limit=6`, 8000);
  return entries(found, 'contacts', 'items')
    .slice(0, 6)
    .map(({ id, name, full_name, first_name, last_name, email, phone }) => ({
      id: text(id),
      name: cut(name || full_name || [first_name, last_name].filter(Boolean).join(' ') || email || phone, 80),
      detail: cut(email || phone, 80),
    }))
    .filter(({ name }) => name);
}

async function readAbilities(agent: string, lang: string): Promise<Skills['abilities']> {
  const actions = await read(route`/api/agents/${agent}/common-actions?lang=${lang ?? ''}`, 60_000);
  return entries(actions, 'items')
    .map(({ label, prompt, icon }) => ({
      label: cut(label, 80),
      prompt: cut(prompt, 2000),
      icon: text(icon),
    }))
    .filter(({ label, prompt }) => label && prompt)
    .slice(0, 8);
}

async function readServices(agent: string): Promise<Skills['services']> {
  const overview = await read(route`/api/agents/connections-overview`, 10_000);
  const own = entries(overview, 'agents').find(({ id }) => id === agent);
  return entries(own, 'connections')
    .map(({ label, provider }) => ({ label: cut(label || provider, 60), provider: text(provider) }))
    .filter(({ label }, index, all) => label && index === all.findIndex((first) => first.label === label))
    .slice(0, 8);
}

const read = (path: Route, timeoutMs: number, headers?: Record<string, string>) =>
  api('GET', path, undefined, { timeoutMs, headers });

/** The records in `answer`, which is either a list or a record with a list under one of `names`. */
function entries(answer: unknown, ...names: string[]): Entry[] {
  const list = [answer, ...names.map((name) => Object(answer)[name])].find(Array.isArray);
  return list?.map((entry) => Object(entry)) ?? [];
}

const text = (value: unknown) => String(value ?? '');
const none = () => [];
