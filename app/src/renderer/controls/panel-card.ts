// A card in a panel: its title, its status, a short description, and its buttons below.
import './panel-card.css';
import { iconEl } from '../look/icons.ts';
import { textOf, type Words } from '../shared/element.ts';
import { h, type Child } from '../shared/h.ts';
import { localize, nameControl } from '../shared/localized-nodes.ts';
import { isUnderWay } from '../shared/under-way.ts';
import { t } from '../words/lookup.ts';
import { oneWrite } from './one-write.ts';
import { panelRow } from './panel-parts.ts';
import { secondClick } from './second-click.ts';

interface Head {
  icon: string;
  title: string;
  /** The status, at the end of the title's line. */
  standing?: Words;
  about?: string;
}

/** Builds a card. Anything appended to `row`, such as a form, gets its own line. */
export function panelCard(...body: Child[]) {
  let icon = iconEl('more', 16);
  const { row, text, actions } = panelRow(icon);
  const title = h('h3.panel-row-title', { dir: 'auto' });
  const standing = h('span.card-standing');
  const about = h('p.card-about', { dir: 'auto' });
  row.classList.add('panel-card');
  text.dataset.writeRow = '';
  text.append(h('.card-head', title, standing), about, h('.card-body', body), actions);

  function show(head: Head) {
    icon.replaceWith((icon = iconEl(head.icon, 16)));
    title.textContent = row.ariaLabel = head.title;
    localize(standing, () => textOf(head.standing ?? ''));
    about.textContent = head.about ?? '';
  }
  return { row, actions, show };
}

/** A button that is busy until `work` is done; its row explains a failure. With `ariaDisabled` it ignores clicks. */
export function actionButton(className: string, text: Words, work: () => unknown): HTMLButtonElement {
  const made = h('button', { type: 'button', class: className }, text);
  made.onclick = () => void (made.ariaDisabled || oneWrite(made, work, { marks: false }));
  return made;
}

/**
 * A button for what can't be undone: the first click asks `question`, the second runs `work`. If `text` is only a sign
 * such as "✕", `name` says in the tooltip and to screen readers what the button does.
 */
export function askingButton(
  className: string,
  text: Words,
  question: Words,
  work: () => unknown,
  name?: Words,
) {
  const made = h('button', { type: 'button', class: className });
  function paint(armed: boolean) {
    localize(made, () => textOf(armed ? question : text));
    if (name) nameControl(made, () => textOf(armed ? question : name));
    made.classList.toggle('danger', armed);
  }
  const asking = secondClick(made, paint);
  paint(false);
  made.onclick = (click) => {
    if (!isUnderWay(made) && asking.confirms(click)) void oneWrite(made, work, { marks: false });
  };
  return made;
}

/**
 * A button that lets an agent run once. It then stays disabled until `renew` is called, because each run costs credits.
 * Call `renew` whenever the panel has read the goals or triggers that it lists. `readAgain` reads them after the run,
 * so that no answer from before can enable the button.
 */
export function runNowButton(run: () => Promise<unknown>, readAgain: () => Promise<void>) {
  const button = actionButton('', '', async () => {
    await run();
    await readAgain();
    show(true);
  });
  function show(hasStarted: boolean) {
    localize(button, () => t(hasStarted ? 'run_done' : 'run_now'));
    button.ariaDisabled = hasStarted ? 'true' : null;
  }
  button.ariaLive = 'polite';
  show(false);
  return { button, renew: () => show(false) };
}
