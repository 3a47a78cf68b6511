// "Add to your team": one agent, planned from a description and a few questions, or a team from a template.
import './new-agent.css';
import { fill, h } from '../../shared/h.ts';
import { S } from '../live-model/store.ts';
import { str } from '../page/text.ts';
import { t } from '../words/words.ts';
import { oneAgent } from './one-agent.ts';
import { atStart, changed, NA, paint, sheet, write, written, type NewAgentWish } from './state.ts';
import { loadTemplates, wholeTeam } from './whole-team.ts';

changed.add(draw);

export function naOpen({ request = '', team = false, parent = '' }: NewAgentWish) {
  // starts anew for a new request; without one, the owner's unfinished request is continued
  if (request || !NA.prompt) Object.assign(NA, atStart, Object.fromEntries(written()));
  if (request) write('prompt', str(request));
  Object.assign(NA, { team, problem: '', parent: S.byId.has(parent) ? parent : '' });
  sheet.open();
  sheet.el.ariaLabel = t('na_title');
  paint();
  if (team) void loadTemplates();
}

function draw(focus: string) {
  const { team, busy, problem } = NA;
  const { body, foot } = team ? wholeTeam() : oneAgent();
  const tab = (word: 'na_single' | 'na_team', isTeam: boolean) =>
    h(
      'button',
      { type: 'button', 'aria-pressed': String(team === isTeam), onclick: () => switchTab(isTeam) },
      t(word),
    );
  fill(
    sheet.el,
    sheet.head(h('h2', t('na_title'))),
    h('.segmented', tab('na_single', false), tab('na_team', true)),
    h('.sheet-body', body),
    problem && h('p.problem', { role: 'alert' }, problem),
    h('footer.sheet-foot', foot),
  );
  if (busy) {
    for (const control of sheet.el.querySelectorAll<HTMLButtonElement>('button, input, textarea, select'))
      control.disabled = true;
    return;
  }
  sheet.el
    .querySelector<HTMLElement>(`.sheet-body :is(${focus || 'textarea, input'}):enabled`)
    ?.focus({ preventScroll: true });
}

function switchTab(team: boolean) {
  if (NA.team === team) return;
  Object.assign(NA, { team, problem: '' });
  paint();
  if (team) void loadTemplates();
}
