// The divider between the chat column and the screen beside it.
import { $ } from '../../../shared/element.ts';
import { t } from '../../../words/lookup.ts';
import { makeGrip, mainArea, onMainArea, setSize } from '../../ground/layout/index.ts';
import { stepCanvasAside } from '../screens/index.ts';

const COLUMN_MIN = 320;
const DIVIDER = 7;
/** Below this width the live team switches to its phone layout. */
const CANVAS_MIN = 780;

export function startColumnWidth() {
  const stopWaiting = onMainArea(() => {
    if (!mainArea().endsWith('-and-chat')) return;
    stopWaiting();
    buildDivider();
  });
}

function buildDivider() {
  let comeBack: (() => void) | undefined;
  const grip = makeGrip({
    sized: $('chat-pane'),
    edge: 'end',
    name: () => t('side_resize'),
    storedAs: 'qv.team.chatWidth',
    limits: () => ({ min: COLUMN_MIN, max: innerWidth - $('sidebar').offsetWidth - DIVIDER - CANVAS_MIN }),
    apply: (width) => setSize($('chat-pane'), '--team-chat-w', width),
    onDrag(dragging) {
      comeBack?.();
      comeBack = dragging ? stepCanvasAside() : undefined;
    },
  });
  grip.element.classList.add('column-grip');
  $('chat-pane').append(grip.element);
  grip.paint();
  window.addEventListener('resize', grip.paint);
}
