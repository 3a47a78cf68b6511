// One new agent: its description, a few questions, and the plan that the owner may change.
import { h } from '../../shared/h.ts';
import { onEnter } from '../../shared/keys.ts';
import { parentOptions } from '../agent-settings/parent-options.ts';
import { sayName } from '../live-model/agent-words.ts';
import { fieldsOf } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { sendingText } from '../live-model/texts-being-sent.ts';
import { api, HttpError } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { shortName, str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { openCmd } from '../writing/command-box.ts';
import { naArrived, showTeam } from './arrivals.ts';
import { field, line, main, tile, type Parts } from './parts.ts';
import { KINDS, kindWords, newAgentBody, readPlanned, withKind, type Kind } from './plan.ts';
import { atStart, attempt, NA, paint, place, sheet, write } from './state.ts';

export const oneAgent = (): Parts =>
  ({ ask: askStep, questions: questionsStep, ready: readyStep })[NA.step]();

function backToAsk() {
  const back = () => {
    Object.assign(NA, { step: 'ask', problem: '' });
    paint();
  };
  return h('button', { type: 'button', onclick: back }, t('na_back'));
}

function askStep(): Parts {
  const parent = S.byId.get(NA.parent);
  const chooseKind = (kind: Kind) => () => {
    const chosen = NA.kind === kind ? '' : kind;
    Object.assign(NA, { kind: chosen, problem: '', given: [], questions: [], asked: '' });
    paint(chosen === 'other' ? 'textarea' : `[data-key=${kind}]`);
  };
  const body = [
    parent && h('p.muted', t('na_under', { name: sayName(parent) })),
    h('h3', t('na_kind')),
    h(
      '.na-tiles',
      (Object.keys(KINDS) as Kind[]).map((kind) => {
        const words = kindWords(kind);
        return tile(kind, NA.kind === kind, chooseKind(kind), words.title, line(words.line));
      }),
    ),
    field(
      t('na_ask'),
      NA.prompt,
      (prompt) => write('prompt', prompt),
      { placeholder: t('na_askPh'), onkeydown: onEnter(plan) },
      3,
    ),
    h('p.muted', t('na_askHint')),
  ];
  return { body, foot: main(t(NA.busy ? 'na_thinking' : 'na_next'), plan) };
}

function questionsStep(): Parts {
  const body = [
    h('p', t('na_qTitle')),
    NA.questions.map((one) => field(one.q, one.a, (a) => (one.a = a), { onkeydown: onEnter(plan) })),
  ];
  return { body, foot: [backToAsk(), main(t(NA.busy ? 'na_thinking' : 'na_next'), plan)] };
}

function readyStep(): Parts {
  const choice = (isPublic: boolean, title: string, sub: string) =>
    tile(
      String(isPublic),
      NA.isPublic === isPublic,
      () => {
        NA.isPublic = isPublic;
        paint(`[data-key=${isPublic}]`);
      },
      title,
      line(sub),
    );
  const noLine = (event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault();
  const role = { maxLength: 120, class: 'na-role', onkeydown: noLine };
  const onchange = ({ target }: Event) => (NA.parent = (target as HTMLSelectElement).value);
  const body = [
    h('p', t('na_ready')),
    field(t('ag_role'), NA.role, (text) => (NA.role = text), role, 1),
    field(t('ag_name'), NA.name, (name) => (NA.name = name), { maxLength: 80 }),
    NA.plan?.description && h('p.muted', { dir: 'auto' }, NA.plan.description),
    h('h3', t('na_who')),
    h(
      '.na-tiles',
      choice(false, t('na_internal'), t('na_internalSub')),
      choice(true, t('na_public'), t('na_publicSub')),
    ),
    S.vis.length > 0 &&
      h(
        'label.field',
        h('span', t('na_parent')),
        h('select', { value: NA.parent, onchange }, parentOptions()),
      ),
  ];
  return { body, foot: [backToAsk(), main(t(NA.busy ? 'na_creating' : 'na_create'), create)] };
}

async function plan() {
  if (NA.busy) return;
  const kind = NA.kind === 'other' ? '' : NA.kind;
  if (NA.prompt === NA.autoPrompt) NA.prompt = '';
  const isWritten = NA.prompt !== '';
  if (!isWritten && kind) {
    const words = kindWords(kind);
    NA.prompt = NA.autoPrompt = `${words.title}: ${words.line}`;
  }
  if (!NA.prompt) return sheet.el.querySelector('textarea')?.focus();
  if (NA.asked !== NA.prompt) Object.assign(NA, { given: [], questions: [], asked: NA.prompt });
  const answered = [...NA.given, ...NA.questions.filter(({ a }) => a)];
  const answers = isWritten ? withKind(answered, kind) : answered;
  const planned = await attempt(async () => {
    const body = { prompt: NA.prompt, answers };
    const answer = await api('/api/agents/generate', { method: 'ASK', body, timeout: 120_000 });
    const read = readPlanned(answer, NA.kind);
    if (!read) throw new HttpError(502, 'HTTP 502');
    return read;
  });
  if (!planned) return;
  NA.given = answers;
  if ('questions' in planned) {
    NA.questions = planned.questions.map((q) => ({ q, a: '' }));
    NA.step = 'questions';
  } else {
    const { name, role } = planned.plan;
    Object.assign(NA, { ...planned, name, role, questions: [], step: 'ready' });
  }
  paint();
}

async function create() {
  const { plan: made, name, role, isPublic, prompt, parent } = NA;
  if (NA.busy || !made) return;
  const created = await attempt(async () => {
    const body = newAgentBody(made, name, role, isPublic, prompt);
    const answer = await sendingText(place('prompt'), (changeId) =>
      api('/api/agents', { method: 'POST', body, timeout: 90_000, changeId }),
    );
    const id = str(fieldsOf(answer).id);
    return { id, isLinked: !id || !S.byId.has(parent) || (await link(id, parent)) };
  });
  if (!created) return;
  write('prompt', '');
  Object.assign(NA, atStart);
  sheet.close();
  const { id, isLinked } = created;
  if (!id) return;
  const isShown = await naArrived([id]);
  const agent = S.byId.get(id);
  if (!agent) return;
  const boss = shortName(S.byId.get(parent)?.name);
  toast(isLinked ? t('na_made', { name: shortName(agent.name) }) : t('na_mgrFail', { boss }));
  if (!isShown) return;
  showTeam();
  openCmd(id, { keyboard: true });
}

/** Stores the new agent's parent. Returns false if that failed; the agent exists anyway. */
async function link(id: string, parentId: string) {
  try {
    await Live.setParent(id, parentId);
    return true;
  } catch (failure) {
    if (failure instanceof HttpError && failure.status !== 401) return false;
    throw failure;
  }
}
