// A few questions, and the plan that fits the answers.
import { SUPPORT_MAILBOX } from '../../../shared/platform-site.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { formatNumber } from '../../words/figures.ts';
import { fill, h, repaint, type Child } from '../host/index.ts';
import {
  agentSteps,
  agentWorkOptions,
  BUILD_OPTIONS,
  defaultAnswers,
  emailSteps,
  MUST_FEATURES,
  planName,
  reasonsFor,
  recommendPlan,
  type FinderAnswers,
  type PlanRecord,
  type Recommendation,
} from '../kits/plan-rules/index.ts';
import { choiceWords, isFreePlan } from './choosing.ts';
import { offerLines, priceLine } from './price-lines.ts';
import { currentPlan, type Upgrade } from './state.ts';
import { t, tNodes } from './words.ts';

interface Around {
  onFit(plan: PlanRecord | undefined): void;
  showCard(plan: PlanRecord): void;
}

type Choice = [value: string | number, label: string];

export function planFinder(up: Upgrade, { onFit, showCard }: Around) {
  const questions = h('.upgrade-questions');
  const result = h('section.ns-card.ns-stack', { ariaLive: 'polite', tabIndex: -1 });
  const node = h('.upgrade-finder', questions, result);

  /** Paints the questions and the result. Also runs for a new catalogue, and then keeps the answers. */
  function paint() {
    const plans = up.data?.plans ?? [];
    up.answers ??= defaultAnswers(plans);
    const { agents } = up.answers;
    const found = recommendPlan(plans, up.answers);
    node.hidden = !found;
    if (!found) return;
    repaint(questions, () => [
      h('p.muted', t('upgrade.calc.intro')),
      one(
        'build',
        t('upgrade.calc.q.build'),
        BUILD_OPTIONS.map(({ id, label }): Choice => [id, t(label)]),
      ),
      one('agents', t('upgrade.calc.q.agents'), steps(agentSteps(plans), t('upgrade.calc.agents.none'))),
      workQuestion(plans, agents > 0),
      one('email', t('upgrade.calc.q.email'), steps(emailSteps(plans), t('upgrade.calc.email.none'))),
      musts(),
    ]);
    paintResult(found);
  }

  function paintResult({ plan, needs, short }: Recommendation) {
    const isFree = isFreePlan(up, plan);
    const isCurrent = plan.id === currentPlan(up);
    const words = isFree && !isCurrent ? t('upgrade.calc.startFree') : choiceWords(up, plan);
    const choose = busyButton('primary', words, () => up.choose(plan));
    choose.disabled = isCurrent;
    fill(
      result,
      h('h2', tNodes('upgrade.calc.fits', { plan: h('bdi', planName(plan)) })),
      priceLine(up, plan, isFree),
      offerLines(up, plan, false),
      h('p', t(short.length ? 'upgrade.calc.short' : 'upgrade.calc.why')),
      h(
        'ul.upgrade-reasons',
        reasonsFor(plan, needs).map(({ label, value, valueKey }) =>
          h(
            'li',
            h('span', t(label)),
            h('b', value === undefined ? t(valueKey ?? 'upgrade.clarity.included') : formatNumber(value)),
          ),
        ),
      ),
      short.length > 0 && h('p', h('bdi', SUPPORT_MAILBOX)),
      h(
        '.ns-row',
        choose,
        button('', t('upgrade.calc.show'), () => showCard(plan)),
      ),
      h('p.ns-faint', t('upgrade.calc.separate')),
    );
  }

  function answer(change: Partial<FinderAnswers>) {
    if (!up.answers) return;
    Object.assign(up.answers, change);
    paint();
    onFit(recommendPlan(up.data?.plans ?? [], up.answers)?.plan);
  }

  function one(
    name: 'build' | 'agents' | 'work' | 'email',
    question: string,
    choices: Choice[],
    hint?: string,
  ) {
    return h(
      'fieldset',
      { 'data-passing': '' },
      h('legend', question),
      !!hint && h('p.ns-faint', hint),
      choices.map(([value, label]) =>
        h(
          'label',
          h('input', {
            type: 'radio',
            name: `finder-${name}`,
            checked: up.answers?.[name] === value,
            onchange: () => answer({ [name]: value }),
          }),
          label,
        ),
      ),
    );
  }

  function workQuestion(plans: PlanRecord[], isAsked: boolean): Child {
    if (!isAsked) return null;
    const choices = agentWorkOptions(plans).map(({ id, label }): Choice => {
      const n = formatNumber(label);
      return [id, t(id === 'more' ? 'upgrade.calc.moreThan' : 'upgrade.calc.upTo', { n })];
    });
    return one('work', t('upgrade.calc.q.work'), choices, t('upgrade.calc.workHint'));
  }

  function musts() {
    const chosen = up.answers?.musts ?? [];
    return h(
      'fieldset',
      { 'data-passing': '' },
      h('legend', t('upgrade.calc.q.musts')),
      MUST_FEATURES.map(({ id, label }) => {
        const without = chosen.filter((one) => one !== id);
        const onchange = () => answer({ musts: chosen.includes(id) ? without : [...without, id] });
        return h('label', h('input', { type: 'checkbox', checked: chosen.includes(id), onchange }), t(label));
      }),
    );
  }

  return { node, paint };
}

function steps(values: number[], none: string): Choice[] {
  const last = values.at(-1);
  return [
    [0, none],
    ...values.map((step): Choice => [step, t('upgrade.calc.upTo', { n: formatNumber(step) })]),
    ...(last ? [[last + 1, t('upgrade.calc.moreThan', { n: formatNumber(last) })] satisfies Choice] : []),
  ];
}
