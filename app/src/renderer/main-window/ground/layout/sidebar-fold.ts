// Folds the sidebar to a strip of icons and pictures. The sidebar also folds by itself if the window is too narrow for
// sidebar and main area. An unfolded sidebar can be resized.
import { iconButton } from '../../../controls/icon-button.ts';
import { $ } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { nameControl } from '../../../shared/localized-nodes.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { t } from '../../../words/lookup.ts';
import { makeGrip } from './grip.ts';
import { mainArea, onMainArea, widthFor, type MainArea } from './main-area.ts';
import { sidePane } from './side-pane.ts';

const foldedKey = 'qv.side.folded';
const usualWidth = 264;
const foldedWidth = 64;
const changed = listeners();
let width = usualWidth;
/** True if the owner has unfolded the sidebar in a narrow window. */
let staysOpen = false;

export const sideFold = {
  folded: () => document.body.classList.contains('side-folded'),
  set(on: boolean) {
    if (isNarrow()) staysOpen = !on;
    if (!isNarrow() || !on) storeChoice(foldedKey, on ? '1' : null);
    fit();
  },
  onChange: changed.add,
};

/** Whether the window is wide enough for this area beside the folded sidebar. */
export const hasRoomFor = (area: MainArea) => innerWidth - foldedWidth >= widthFor(area);

const isNarrow = () =>
  innerWidth - width < Math.max(widthFor(mainArea()), sidePane.isOpen() ? widthFor('side-pane-too') : 0);

function fit() {
  if (!isNarrow()) staysOpen = false;
  const on = storedChoice(foldedKey) === '1' || (isNarrow() && !staysOpen);
  if (on === sideFold.folded()) return;
  fold(on);
  changed.tell();
}

export function startSidebarFold() {
  const sidebar = $('sidebar');
  const button = iconButton('chevron', foldWords, () => sideFold.set(!sideFold.folded()));
  button.id = 'btn-side-fold';
  button.classList.add('side-fold', 'mirrored');
  const grip = makeGrip({
    sized: sidebar,
    edge: 'end',
    name: () => t('side_resize'),
    storedAs: 'qv.side.width',
    limits: () => ({ min: usualWidth, max: Math.min(480, innerWidth - widthFor(mainArea())) }),
    usual: usualWidth,
    step: 16,
    apply(size) {
      if (size === width) return;
      width = size!;
      document.documentElement.style.setProperty('--side-w', `${width}px`);
      measureAgain();
    },
  });
  grip.element.classList.add('side-grip');
  sidebar.prepend(button);
  sidebar.append(grip.element);
  for (const event of ['pointerover', 'focusin']) sidebar.addEventListener(event, nameInStrip);
  fold(false);
  const fitAll = () => {
    grip.paint();
    fit();
  };
  requestAnimationFrame(fitAll); // at once, it would lay the page out an additional time while the app starts
  window.addEventListener('resize', fitAll);
  onMainArea(fitAll);
  sidePane.onChange(fitAll);
}

const foldWords = () => t(sideFold.folded() ? 'side_unfold' : 'side_fold');

function fold(on: boolean) {
  document.body.classList.toggle('side-folded', on);
  const button = $('btn-side-fold');
  button.ariaExpanded = String(!on);
  nameControl(button, foldWords);
  for (const named of document.querySelectorAll<HTMLElement>('[data-named-in-strip]')) {
    delete named.dataset.tip;
    delete named.dataset.namedInStrip;
  }
  measureAgain();
}

/** Gives an icon in the folded sidebar its name as a tooltip, when the pointer or the focus enters the icon. */
function nameInStrip({ target }: Event) {
  const row = (target as Element).closest<HTMLElement>('.agent-item, .side-link');
  if (!row || !sideFold.folded()) return;
  if (row.dataset.tip && row.dataset.namedInStrip === undefined) return;
  const name = (row.querySelector('.name') ?? row.children[1])?.textContent.trim();
  if (name) Object.assign(row.dataset, { tip: name, namedInStrip: '' });
}

/** Makes everything beside the sidebar measure its room again, as at a `resize` of the window. */
const measureAgain = () => window.dispatchEvent(new Event('resize'));
