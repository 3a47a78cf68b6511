// The "Details" tab of an agent's settings: name, role, instructions and parent, with the buttons to pause and delete.
import { h, type Child } from '../../shared/h.ts';
import { whileLocked } from '../../controls/locked-form.ts';
import { secondClick } from '../../controls/second-click.ts';
import { sayName } from '../live-model/agent-words.ts';
import type { Agent, Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { api } from '../page/platform-access.ts';
import { agentPath, Live } from '../page/routes.ts';
import { str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { fmtCredits } from '../words/credits.ts';
import { t } from '../words/words.ts';
import { reloadWithStatus } from '../writing/agent-status.ts';
import { agsReload, readAgents } from '../writing/conversation.ts';
import { parentOptions } from './parent-options.ts';
import { agentIn, AGS, change, noteTyped, parentNow, recordRead } from './settings-state.ts';

const TEXTS = ['name', 'role', 'description', 'persona'] as const;
const FIELDS = [...TEXTS, 'manager'] as const;
type Field = (typeof FIELDS)[number];

export function detailsTab(agent: Agent): HTMLElement {
  const { id } = agent;
  const text = (rows: number, maxLength: number) =>
    rows ? h('textarea', { rows, maxLength, dir: 'auto' }) : h('input', { maxLength, dir: 'auto' });
  const controls = {
    name: text(0, 120),
    role: text(0, 120),
    description: text(2, 600),
    persona: text(7, 20_000),
    manager: h('select', parentOptions(id)),
  };
  const save = h('button.primary', { type: 'button', onclick: () => sendChanges(agent, tab) }, t('ag_save'));
  for (const key of FIELDS) controls[key].oninput = () => noteChanged(key, controls[key].value, agent);
  /** The lines below the fields. They show the saved value of a field that somebody else has changed too. */
  const others = Object.fromEntries(FIELDS.map((key) => [key, h('small.ag-now', { dir: 'auto' })])) as Record<
    Field,
    HTMLElement
  >;

  function show() {
    const { full, draft } = AGS;
    for (const key of FIELDS) {
      controls[key].value = draft.get(key) ?? storedIn(key, agent);
      controls[key].disabled = !full && key !== 'manager';
      const isClash = !!full && isChangedElsewhere(key, full);
      others[key].hidden = !isClash;
      others[key].textContent = isClash ? `${t('ag_now')}: ${sayStored(key, str(full[key]))}` : '';
    }
    controls.persona.placeholder = full ? '' : t('wt_loading');
    save.disabled = !full;
  }
  show();
  const stop = recordRead.add(() => (tab.isConnected ? show() : stop()));

  const field = (word: Parameters<typeof t>[0], control: HTMLElement, ...notes: Child[]) =>
    h('label.field', h('span', t(word)), control, notes);
  const credits = S.ops.get(id)?.credits_today ?? 0;
  const shown = fmtCredits(credits);
  const tab: HTMLElement = h(
    '.ag-details',
    h(
      '.two-fields',
      field('ag_name', controls.name, others.name),
      field('ag_role', controls.role, others.role),
    ),
    field('ag_desc', controls.description, others.description),
    field('ag_persona', controls.persona, others.persona, h('small.muted', t('ag_personaHint'))),
    field('ag_mgr', controls.manager, others.manager),
    credits > 0 &&
      h('p.muted', shown === '1' ? t('ag_creditsToday', { n: 1 }) : t('ag_creditsToday', { n: shown })),
    h('footer.sheet-foot', pauseButton(agent), deleteButton(agent), h('span.gap'), save),
  );
  return tab;
}

/** The value that a field shows until the owner changes it. */
function storedIn(key: Field, agent: Agent): string {
  if (AGS.full) return str(AGS.full[key]);
  if (key === 'manager') return parentNow();
  return key === 'persona' ? '' : agent[key];
}
function sayStored(key: Field, value: string): string {
  if (key !== 'manager') return value || '–';
  const parent = S.byId.get(value);
  return parent ? sayName(parent) : t('ag_noMgr');
}

/** Keeps the owner's unsaved text and the value stored before the edit, to notice changes by others. */
function noteChanged(key: Field, text: string, agent: Agent) {
  const stored = storedIn(key, agent);
  if (!AGS.draft.has(key)) AGS.draft.set(`${key} before`, stored);
  noteTyped(key, text, stored);
  if (!AGS.draft.has(key)) AGS.draft.delete(`${key} before`);
}
function isChangedElsewhere(key: Field, now: Fields) {
  const [typed, before, text] = [AGS.draft.get(key), AGS.draft.get(`${key} before`), str(now[key])];
  return typed !== undefined && before !== undefined && text !== before && text !== typed.trim();
}

/**
 * Reads the agent again before saving. False if others have changed an edited field since the owner last saw it, or if
 * the owner has opened another agent's settings meanwhile.
 */
async function isAsSeen(): Promise<boolean> {
  const { id, full: seen } = AGS;
  const [answer] = await Promise.all([api(agentPath(id)), AGS.draft.has('manager') && readAgents()]);
  if (AGS.id !== id || !seen) return false;
  const now: Fields = { ...agentIn(answer), manager: parentNow() };
  const isNews = (key: Field) => isChangedElsewhere(key, now) && str(now[key]) !== str(seen[key]);
  const isSeen = !FIELDS.some(isNews);
  AGS.full = now;
  recordRead.tell();
  return isSeen;
}

async function sendChanges(agent: Agent, tab: HTMLElement) {
  if (AGS.busy || !AGS.full) return;
  await whileLocked(tab, () => saveChanges(agent));
}

async function saveChanges(agent: Agent) {
  let isSeen = false;
  if (!(await change(async () => void (isSeen = await isAsSeen())))) return;
  const { full, draft } = AGS;
  if (!isSeen || !full) return AGS.say(AGS.id === agent.id ? t('ag_changed') : '');
  const valueOf = (key: Field) => (draft.get(key) ?? str(full[key])).trim();
  if (!valueOf('name')) return AGS.say(t('ag_needName'));
  const changed = TEXTS.filter((key) => valueOf(key) !== str(full[key]));
  const body = Object.fromEntries(changed.map((key) => [key, valueOf(key)]));
  const parent = valueOf('manager');
  const isMoved = parent !== str(full.manager);
  const isSaved = await change(async () => {
    if (changed.length) Object.assign(full, agentIn(await Live.change(agent.id, body)));
    if (isMoved) await Live.setParent(agent.id, parent);
  });
  if (!isSaved) return;
  // delete only these fields: `draft` also holds the text of an unsent standing task
  for (const key of FIELDS) for (const place of [key, `${key} before`]) draft.delete(place);
  toast(t('ag_saved', { name: sayName(agent) }));
  AGS.close();
  void agsReload();
}

function pauseButton(agent: Agent) {
  const isPaused = () => S.byId.get(agent.id)?.status === 'paused';
  const words = () => t(isPaused() ? 'ag_resume' : 'ag_pause');
  const button = h('button', { type: 'button' }, words());
  button.onclick = async () => {
    await setStatus(agent, isPaused() ? 'active' : 'paused');
    button.textContent = words();
  };
  return button;
}

function deleteButton(agent: Agent) {
  const button = h('button', { type: 'button' }, t('ag_del'));
  const second = secondClick(button, (isArmed) => {
    button.textContent = t(isArmed ? 'ag_delSure' : 'ag_del');
    button.classList.toggle('danger', isArmed);
  });
  button.onclick = (click) => second.confirms(click) && setStatus(agent, 'archived');
  return button;
}

const told = { paused: 'ag_paused', active: 'ag_resumed', archived: 'ag_deleted' } as const;

/** Changes the agent's status. Deleting an agent archives it on the platform. */
async function setStatus(agent: Agent, status: keyof typeof told) {
  if (AGS.busy) return;
  if (!(await change(() => Live.change(agent.id, { status })))) return;
  toast(t(told[status], { name: sayName(agent) }));
  if (status === 'archived') AGS.close();
  await reloadWithStatus(agent.id, status);
}
