// The view of slideshows that are made and published automatically. The video studio loads this view with `import()`.
import '../slideshow.css';
import './automations.css';
import { h } from '../../../../host/index.ts';
import type { MakingContext } from '../../context.ts';
import { append, button, errorNote } from '../../elements.ts';
import { livePart } from '../../live-part.ts';
import { outcomeLine } from '../../told-line.ts';
import { t, words } from '../words.ts';
import { formView } from './form-view.ts';
import { openPlanner, type Planner } from './planner.ts';
import { savedView } from './saved-view.ts';
import { sourcesView } from './sources-view.ts';

export async function mountAutomations(box: HTMLElement, ctx: MakingContext) {
  await words.load();
  if (!ctx.alive) return;
  const planner = openPlanner(ctx);
  const form = formView(planner);
  function toForm() {
    form.scrollIntoView({ block: 'start' });
    form.focus({ preventScroll: true });
  }
  box.classList.add('slideshows', 'automations');
  const saved = savedView(planner, toForm);
  const { state } = planner;
  const told = outcomeLine(
    ctx,
    () => ({ text: state.message, isTrouble: state.isTrouble }),
    () => planner.say(''),
  );
  planner.onPaint(told.update);
  append(
    box,
    headOf(planner, () => saved.scrollIntoView({ block: 'start' })),
    sourcesView(planner, toForm),
    form,
    told.node,
    saved,
  );
  planner.start();
}

/** `toSaved` scrolls past the long form to the saved automations. */
function headOf(planner: Planner, toSaved: () => void) {
  const { state } = planner;
  const part = livePart(
    'ns-stack',
    () => [state.draft.id, planner.edited()?.name, !!state.loadFailure, state.automations.length],
    () => {
      const { draft, loadFailure, automations } = state;
      return [
        h(
          '.ns-row.au-head',
          h('.ns-grow', h('h3', t('cr_gr_au_title')), h('p.muted', t('cr_gr_au_intro'))),
          automations.length > 0 &&
            button(`${t('cr_gr_au_saved_title')} (${automations.length})`, toSaved, {
              kind: 'plain',
              small: true,
            }),
        ),
        !!loadFailure && errorNote(loadFailure, planner.load, t('cr_gr_au_load_list_failed')),
        draft.id &&
          h(
            '.ns-row.au-editing',
            h(
              'span.ns-grow',
              { role: 'status' },
              t('cr_gr_au_editing', { name: planner.edited()?.name ?? draft.name }),
            ),
            button(t('cr_gr_au_cancel_edit'), planner.leaveEdit, { icon: 'close', small: true }),
          ),
      ];
    },
  );
  planner.onPaint(part.update);
  return part.node;
}
