// Opens the dialog for a new agent or team, whose code is loaded on first use.
import { h } from '../../shared/h.ts';
import { late } from '../../shared/late.ts';
import { leaveLayers } from '../chrome/layers.ts';
import { offerFirstRun, toolbarActs } from '../chrome/toolbar.ts';
import { convLocal } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { canConverse, openManager } from '../writing/conversation.ts';
import { furtherRows } from '../writing/quick-dispatch.ts';
import { markArrivals } from './arrivals.ts';
import type { NewAgentWish } from './state.ts';

const dialog = late(() => import('./dialog.ts'));

export function openNewAgent(wish: NewAgentWish = {}) {
  leaveLayers('linking', 'menu', 'palette', 'command-box');
  if (convLocal()) return toast(t('demoNote'));
  void dialog.open(({ naOpen }) => naOpen(wish));
}

export function offerNewAgents() {
  markArrivals();
  toolbarActs.push(
    h(
      'button',
      { type: 'button', title: t('na_title'), 'aria-label': t('na_btn'), onclick: () => openNewAgent() },
      ico('plus'),
      h('span.lb', t('na_btn')),
    ),
  );
  furtherRows.push({
    kind: 'more',
    icon: 'plus',
    label: t('na_btn'),
    open: (request) => openNewAgent({ request }),
  });
  offerFirstRun(invitation);
}

function invitation() {
  const choice = (name: string, title: string, line: string, wish: NewAgentWish) =>
    h(
      `button.fr-choice.${name}` as 'button',
      { type: 'button', onclick: () => openNewAgent(wish) },
      h('b', title),
      h('small', line),
    );
  return h(
    '.first-run',
    h('h2', t('fr_title')),
    h('p.muted', t('fr_body')),
    h(
      '.fr-choices',
      choice('primary', t('fr_first'), t('fr_firstSub'), {}),
      choice('plain', t('fr_team'), t('fr_teamSub'), { team: true }),
    ),
    canConverse() && h('button.ghost', { type: 'button', onclick: openManager }, t('emptyMgr')),
  );
}
