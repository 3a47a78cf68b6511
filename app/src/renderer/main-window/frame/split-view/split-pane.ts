// The elements of the split pane: title bar, messages, activity line and text field.
import { iconButton } from '../../../controls/icon-button.ts';
import { $, el, withId, type Words } from '../../../shared/element.ts';
import { onEnter } from '../../../shared/keys.ts';
import { localize, nameField } from '../../../shared/localized-nodes.ts';
import { textDirection } from '../../../shared/text-direction.ts';
import { t } from '../../../words/lookup.ts';

export type SplitPane = ReturnType<typeof buildSplitPane>;

export function buildSplitPane(on: Record<'swap' | 'close' | 'send' | 'typed', () => unknown>) {
  const who = withId('split-who', el('h1', 'name'));
  who.dir = 'auto';
  const meta = el('div', 'meta');
  meta.append(who);
  const swap = iconButton('layers', () => t('split_swap'), on.swap, 15);
  const close = iconButton('close', () => t('split_close'), on.close, 15);
  const head = withId('split-head', el('header', 'pane-head'));
  head.append(meta, withId('split-swap', swap), withId('split-close', close));

  const messages = withId('split-messages', el('div'));
  localize(messages, () => t('transcript_label'), 'ariaLabel').role = 'region';

  const doing = Object.assign(el('span', 'act-text'), { dir: 'auto', role: 'status' });
  const activity = withId('split-activity', el('div', 'run-line'));
  activity.append(el('span', 'spinner'), doing);

  const input = withId('split-input', el('textarea'));
  nameField(input, () => t('composer_placeholder')).rows = 1;
  const send = iconButton('send', () => t('send'), on.send, 16);
  send.className = 'primary';
  const composer = withId('split-composer', el('footer'));
  composer.append(input, withId('split-send', send));

  const element = withId('split-pane', el('section', 'chat split-pane'));
  element.ariaLabelledByElements = [who];
  element.append(head, messages, activity, composer);
  $('chat-pane').after(element);

  function paintBox() {
    input.dir = textDirection(input.value);
    send.disabled = !input.value.trim();
  }

  input.oninput = () => {
    paintBox();
    on.typed();
  };
  input.onkeydown = onEnter(() => on.send());
  send.onmousedown = (event) => event.preventDefault(); // keeps the caret in the text field

  return {
    element,
    who,
    messages,
    input,
    showText(text: string) {
      if (input.value !== text) input.value = text;
      paintBox();
    },
    showActivity(words: Words, working: boolean) {
      localize(doing, typeof words === 'string' ? () => words : words);
      activity.classList.toggle('working', working && words !== '');
    },
  };
}
