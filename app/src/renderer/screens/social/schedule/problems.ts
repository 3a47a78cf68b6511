// The problems that the platform has found with a post, each with its fix.
import { busyButton } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { h, type Child } from '../../host/index.ts';
import { problemText } from '../../kits/social/index.ts';
import type { PostProblem } from '../post-records.ts';
import { named, t } from '../words.ts';
import type { Fixing } from './fixing.ts';

export const problemLine = (problem: PostProblem, ...more: Child[]) =>
  h(
    'li.hub-problem',
    { class: problem.isBlocking && 'blocking' },
    iconEl('warning', 15),
    h('span', { 'data-row-name': '' }, problemText(problem)),
    more,
  );

export function problemList(problems: readonly PostProblem[], fixes: Fixing): Child {
  const { isAsking, version } = fixes.state;
  const isBusy = fixes.isUnderWay();
  return [
    problems.length > 0 && [
      h('h3', t('sched.problems')),
      h(
        'ul.hub-problem-list',
        problems.map((problem) => {
          const way = fixes.isOffered(problem) && busyButton('', fixName(problem), () => fixes.fix(problem));
          if (way) way.disabled = isBusy;
          return problemLine(problem, way);
        }),
      ),
      !isBusy && problems.some(({ isBlocking }) => isBlocking) && h('p', h('strong', t('sched.blocking'))),
    ],
    (isAsking || (version && !version.isReady)) && h('p', { role: 'status' }, t('sched.fixing')),
    version?.isReady && [
      h('p', { role: 'status' }, t('sched.fixedReady', { n: version.number })),
      busyButton('primary', t('review.approve', { n: version.number }), fixes.approve),
    ],
  ];
}

const fixName = ({ fix: way, params }: PostProblem) =>
  named('sched.fix', way, way, { f: named('formats', String(params.format || 'post')) });
