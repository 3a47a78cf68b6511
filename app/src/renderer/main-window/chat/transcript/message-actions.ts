// The small buttons of a message, and of each block of code in it.
import { shortened } from '../../../../shared/cut.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { copyText } from '../../../shared/copy-text.ts';

const iconSize = 13;
const copiedShownMs = 1400;
const longestName = 60;

export function actionButton(icon: string, word: WordKey, act: (button: HTMLButtonElement) => void) {
  const button = el('button', 'ghost tiny-btn');
  button.append(iconEl(icon, iconSize));
  localize(button, () => t(word), 'tip');
  localize(button, () => t(word), 'ariaLabel');
  button.addEventListener('click', (event) => {
    event.stopPropagation();
    act(button);
  });
  return button;
}

export function copyButton(word: WordKey, text: string) {
  return actionButton('copy', word, (button) => void copyWithFeedback(button, text));
}

/** Tells a screen reader for which message or code the buttons are. */
export function nameButtonsBy(bar: HTMLElement, words: string, more = () => '') {
  bar.role = 'group';
  bar.dataset.namedRow = '';
  const start = shortened(words.trim(), longestName);
  localize(bar, () => [start, more()].filter(Boolean).join(', '), 'ariaLabel');
}

export function addCodeCopy(head: HTMLElement, code: string) {
  nameButtonsBy(head, code);
  head.appendChild(copyButton('copy_code', code)).classList.add('code-copy');
}

/** Copies the text. The check mark shows only if the text has reached the clipboard. */
async function copyWithFeedback(button: HTMLElement, text: string) {
  if (!(await copyText(text))) return;
  const show = (copied: boolean) => {
    button.classList.toggle('copied', copied);
    button.replaceChildren(iconEl(copied ? 'check' : 'copy', iconSize));
  };
  show(true);
  setTimeout(() => show(false), copiedShownMs);
}
