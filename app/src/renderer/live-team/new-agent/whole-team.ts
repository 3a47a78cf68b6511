// A whole team: from a template, or built by the agent manager together with the owner.
import { fill, h, type Child } from '../../shared/h.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { schedAgents, watchAgents } from '../live-model/polling.ts';
import { fieldsOf, listIn } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { sendingText } from '../live-model/texts-being-sent.ts';
import { noteReturned, takeMessageId } from '../missions/returned-messages.ts';
import { sendCommand } from '../missions/sending.ts';
import { api, HttpError } from '../page/platform-access.ts';
import { enc, paragraphs, str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { LANG } from '../words/language.ts';
import { t } from '../words/words.ts';
import { canConverse, convOpen, findManager } from '../writing/conversation.ts';
import { palOpen, palPick } from '../writing/quick-dispatch.ts';
import { naArrived, showTeam } from './arrivals.ts';
import { field, line, main, tile, type Parts } from './parts.ts';
import { readTemplates, type TeamTemplate } from './plan.ts';
import { attempt, NA, paint, place, sheet, write, written } from './state.ts';

const CUSTOM = 'custom';

/** The templates for whole teams, kept until the page closes. */
const templates = { list: undefined as TeamTemplate[] | undefined, failed: false };

/** Holds the templates, or what is shown in their place. */
const choices = h('div');

function paintChoices() {
  const { list, failed } = templates;
  const chosen = (teamKey: string) => () => {
    Object.assign(NA, { teamKey, problem: '' });
    paint(`[data-key="${CSS.escape(teamKey)}"]`);
  };
  const choice = (key: string, title: string, ...lines: Child[]) =>
    tile(key, NA.teamKey === key, chosen(key), title, ...lines);
  const tiles = list
    ? [
        list.map(({ key, label, desc, agents }) =>
          choice(key, label, line(desc), agents > 0 && line(t('na_teamN', { n: agents }))),
        ),
        choice(CUSTOM, t('na_teamCustom'), line(t('na_teamCustomSub'))),
      ]
    : Array.from({ length: 6 }, () => h('.na-tile.waits'));
  const retry = h('button', { type: 'button', onclick: loadTemplates }, t('retry'));
  fill(choices, failed ? h('p.muted', t('na_teamsFail'), ' ', retry) : h('.na-tiles', tiles));
}

export function wholeTeam(): Parts {
  paintChoices();
  const more = { placeholder: t('na_teamReqPh') };
  const body = [
    h('p', t('na_teamAsk')),
    choices,
    field(t('na_teamReq'), NA.business, (words) => write('business', words), more, 2),
  ];
  return { body, foot: main(t(NA.busy ? 'na_teamBuilding' : 'na_teamBuild'), buildTeam, !NA.teamKey) };
}

export async function loadTemplates() {
  if (templates.list) return;
  templates.failed = false;
  if (NA.team) paint();
  try {
    const answer = await api(`/api/agents/team-templates?lang=${enc(LANG)}`, { timeout: 90_000 });
    templates.list = readTemplates(answer);
  } catch (failure) {
    if (failure instanceof HttpError && failure.status === 401) return;
    templates.failed = !templates.list; // an earlier call may have brought them
  }
  if (!NA.busy) paintChoices(); // leaves the field below as it is, since the owner may be typing there
}

async function buildTeam() {
  const { teamKey: template, business: requirements } = NA;
  if (NA.busy || !template) return;
  if (template === CUSTOM) return askManager(requirements);
  let isUnknown = false;
  const answer = await attempt(async () => {
    const body = { template, requirements, lang: LANG };
    try {
      return await sendingText(place('business'), (changeId) =>
        api('/api/agents/spin-up-team', { method: 'POST', body, timeout: 240_000, changeId }),
      );
    } catch (failure) {
      isUnknown = failure instanceof HttpError && (!failure.status || failure.status >= 500);
      throw failure;
    }
  });
  if (isUnknown) {
    // the platform may still be building the team; clearing the choice keeps the button from building a second one
    NA.teamKey = '';
    watchAgents();
    schedAgents(5000);
    paint();
  }
  if (!answer) return;
  write('business', '');
  const ids = listIn(answer, 'agents')
    .map(({ id }) => str(id))
    .filter(Boolean);
  sheet.close();
  if (await naArrived(ids)) showTeam();
  toast(t('na_teamMade', { n: ids.length || Number(fieldsOf(answer).count) || 0 }));
}

/**
 * Asks the agent manager to build a team. Without a description of the business, the request is only put into the text
 * box, for the owner to complete.
 */
async function askManager(business: string) {
  const request = t('mgrStartPrompt');
  const hasWaited = ownerWaits({ inWindow: true, inPage: false });
  Object.assign(NA, { busy: true, problem: '' });
  paint();
  const manager = await findManager();
  const words = `${request}\n\n${business}`;
  const { form } = place('business');
  const id = takeMessageId(form);
  if (manager) written().delete('business'); // from here on the text is stored with the message that is being sent
  const sent = manager && business ? await sendCommand(manager.id, words, false, { id }) : true;
  NA.busy = false;
  if (!manager || sent !== true) {
    write('business', business);
    noteReturned(form, id);
    NA.problem = sent === true ? '' : sent.error;
    return paint();
  }
  write('business', '');
  sheet.close();
  if (business)
    return canConverse() && hasWaited() ? convOpen(manager.id, S.conv.get(manager.id)) : undefined;
  palOpen();
  const draft = S.drafts.get(manager.id) ?? '';
  palPick(manager.id, draft.includes(request) ? draft : paragraphs(request, draft));
}
