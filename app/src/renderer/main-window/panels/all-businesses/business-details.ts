// The details of an unfolded business. A save changes the `business` object itself; `update` then redraws what differs.
import type { BusinessGoal, BusinessMatter, BusinessStanding } from '../../../../shared/records/business.ts';
import { meter } from '../../../controls/meter.ts';
import { actionButton } from '../../../controls/panel-card.ts';
import { iconEl } from '../../../look/icons.ts';
import { plainAgentName } from '../../../shared/agent-name.ts';
import { button } from '../../../shared/element.ts';
import { fill, h, type Child } from '../../../shared/h.ts';
import { nameControl } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { fmtDate, relTime } from '../../../words/relative-time.ts';
import { figure } from './business-parts.ts';
import { amount, counted, goalProgress } from './figures.ts';
import { goTo, type Way } from './go-to.ts';
import { businessAutonomy, reviewRow } from './review-controls.ts';
import { isNotSetUp, isLate, reviewWords } from './standing.ts';
import { t } from './words.ts';

export function details(business: BusinessStanding, onSaved: () => void) {
  const { id: businessId } = business;
  const toLead = (more?: Way) =>
    goTo({ businessId, agentId: business.lead?.id, agentName: business.lead?.name, ...more });
  const autonomy = businessAutonomy(business, onSaved);
  const review = reviewRow(business, onSaved);
  const matters = mattersOf(business, onSaved);

  const said = part(
    'div',
    () => [business.review?.said, business.about],
    () =>
      reviewWords(business)
        ? h(
            'button.list-row.biz-said',
            { type: 'button', onclick: () => toLead({ conversationId: business.review?.conversation_id }) },
            h('span', { dir: 'auto' }, reviewWords(business)),
            h('time', () => relTime(business.review?.said?.at)),
          )
        : business.about
          ? h('p.biz-about', { dir: 'auto' }, business.about)
          : null,
  );
  const goals = part(
    'ul.biz-goals',
    () => business.goals,
    () => business.goals?.map(goalLine),
  );
  const week = part(
    'div',
    () => [business.numbers, business.app_ids],
    () => weekOf(business),
  );
  const mainWay = part(
    'span',
    () => [isNotSetUp(business), business.lead],
    () => {
      const name = inOwnDirection(plainAgentName(business.lead?.name ?? ''));
      if (isNotSetUp(business))
        return button(
          'primary',
          () => t('biz_start'),
          () => toLead({ draft: t('biz_setup_prompt') }),
        );
      return business.lead && button('primary', () => t('biz_talk', { name }), toLead);
    },
  );
  const open = button(
    'ghost',
    () => t('biz_open'),
    () => goTo({ businessId }),
  );

  const above = [autonomy, said, goals, week, matters];
  return {
    node: h(
      '.biz-details',
      above.map(({ node }) => node),
      h('.biz-foot', mainWay.node, open, review.node),
    ),
    update() {
      for (const one of [...above, mainWay, review]) one.update();
    },
  };
}

/** A part that is redrawn only when `facts` have changed. */
function part(spec: string, facts: () => unknown, content: () => Child) {
  const node = h(spec);
  const draw = whenDifferent();
  return { node, update: () => draw(facts(), () => fill(node, content())) };
}

function goalLine(goal: BusinessGoal) {
  const { title = '', current, target, due } = goal;
  const { isCounted, percent } = goalProgress(goal);
  const bar = meter(() => title);
  bar.show(percent ?? 0);
  const reached = () => [current, target].map((value) => amount(value, lookupLanguage())).join(' / ');
  return h(
    'li',
    h('bdi.biz-goal-title', title),
    due
      ? h('span.muted', () => t('biz_goal_due', { date: fmtDate(due, { day: 'numeric', month: 'short' }) }))
      : null,
    isCounted && h('bdi', { dir: 'ltr' }, reached),
    percent !== undefined && bar.element,
  );
}

function weekOf(business: BusinessStanding) {
  const figures = counted(business).slice(0, 6);
  return [
    figures.length > 0 && [
      h(
        '.biz-week',
        { title: () => t('biz_week') },
        figures.map((number) => figure(number, business)),
      ),
      h('p.panel-hint', () => t('biz_week')),
    ],
    business.numbers?.missing?.some((code) => code !== 'no_linked_app') &&
      h('p.panel-hint', () => t('biz_part_missing')),
  ];
}

function mattersOf(business: BusinessStanding, onSaved: () => void) {
  const heading = h('h3', () => t('biz_matters'));
  const list = h('ul');
  // the element stays when the owner has ticked off the last of the business's open matters: it then takes the focus
  const node = h('.biz-matters', { tabIndex: -1 }, heading, list);
  const rows = rowsById(list, matterRow, node);

  function matterRow(matter: BusinessMatter): LiveRow<BusinessMatter> {
    const check = actionButton('tiny-btn', '', async () => {
      await qv2.businessMatterSave(business.id, matter.id, { status: 'done' });
      business.matters = business.matters?.filter(({ id }) => id !== matter.id);
      onSaved();
    });
    const text = h('.biz-matter-text');
    nameControl(fill(check, iconEl('check', 14)), () => t('biz_done')).ariaDescribedByElements = [text];
    const draw = whenDifferent();
    const update = (latest: BusinessMatter) =>
      draw([latest, isLate(latest)], () =>
        fill(
          text,
          h('bdi', { 'data-row-name': '' }, latest.title),
          isLate(latest) && h('span.biz-tag.biz-late', () => t('biz_late')),
          latest.next_step ? h('p.panel-row-line', { dir: 'auto' }, latest.next_step) : null,
        ),
      );
    update(matter);
    return { row: h('li', { tabIndex: -1, dataset: { writeRow: '' } }, check, h('.set-text', text)), update };
  }

  return { node, update: () => rows.show(business.matters ?? []) };
}
