// The context menu of cards in the team view: right click, menu key or Shift+F10.
import { IS_MAC } from '../chrome/toolbar.ts';
import { grpToggle } from '../group-send/choice.ts';
import { DEMO } from '../page/environment.ts';
import { wall } from '../team-view/wall-state.ts';
import { RTL } from '../words/language.ts';
import { lkBuild, lkJustUsed, lkStop } from './linking.ts';
import { cmBuild, cmOpen } from './menu.ts';

export function buildCardMenu() {
  lkBuild(); // linking comes first, because its listeners must get keys and presses before those of the menu
  cmBuild();
  const { main } = wall();
  main.addEventListener('contextmenu', (event) => {
    const target = event.target as Element;
    const id = target.closest<HTMLElement>('.wc')?.dataset.id ?? '';
    if (DEMO || (!id && target.closest('button, a, input, textarea, select, #toolbar'))) return;
    event.preventDefault();
    if (lkJustUsed()) lkStop();
    else if (id && IS_MAC && event.ctrlKey)
      grpToggle(id); // on a Mac, Ctrl+click selects several agents
    else cmOpen(id, event.clientX, event.clientY);
  });
  main.addEventListener('keydown', (event) => {
    const card = event.target as HTMLElement;
    const isMenuKey = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey);
    if (DEMO || !isMenuKey || !card.matches('.wc')) return;
    event.preventDefault();
    const { left, right, top } = card.getBoundingClientRect();
    cmOpen(card.dataset.id!, RTL ? left + 12 : right - 12, top + 24);
  });
}
