// Where the owner writes to the builder. What is typed stays with its app until it has arrived.
import { choiceButtons } from '../../controls/choice-buttons.ts';
import { isComposing } from '../../shared/keys.ts';
import { h } from '../host/index.ts';
import { button, type MakingContext } from '../kits/making/index.ts';
import { t } from './words.ts';

export type Mode = 'build' | 'talk';

interface Around {
  /** Under which the text is kept. */
  draftKey(): string;
  mode: Mode;
  onMode(mode: Mode): void;
  send(text: string): unknown;
}

export function composer(ctx: MakingContext, { draftKey, mode, onMode, send }: Around) {
  const box = h('textarea', { rows: 3, dir: 'auto', value: ctx.cached<string>(draftKey()) ?? '' });
  box.oninput = () => ctx.keep(draftKey(), box.value);
  box.onkeydown = (event) => {
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return;
    event.preventDefault();
    submit();
  };
  const modes = choiceButtons<Mode>(
    { class: 'segmented', name: () => t('cr_st_mode_label') },
    ['build', 'talk'],
    (choice) => button(t(`w:studio.chatMode.${choice}`), () => choose(choice), { kind: 'plain' }),
  );
  const go = button(t('cr_st_send'), submit, { kind: 'primary', icon: 'send' });

  function choose(choice: Mode) {
    box.placeholder = t(choice === 'talk' ? 'w:studio.placeholderTalkNoCode' : 'w:studio.placeholderBuild');
    box.ariaLabel = box.placeholder;
    modes.mark(choice);
    onMode(choice);
  }

  function submit() {
    const text = box.value.trim();
    if (text && !go.disabled) void send(text);
  }

  choose(mode);
  return {
    node: h(
      '.ck-talk-column.studio-composer',
      { dataset: { record: draftKey() } },
      box,
      h('.ns-row', modes.node, h('span.ns-faint.ns-grow', t('w:studio.sendHint')), go),
    ),
    setReady: (isReady: boolean) => void (go.disabled = !isReady),
    /** The box empties; the text is kept until `arrived`. */
    sent: () => void (box.value = ''),
    arrived(text: string) {
      if (ctx.cached<string>(draftKey())?.trim() === text) ctx.forget(draftKey());
    },
    /** It goes before what was typed since. */
    giveBack(text: string) {
      box.value = [text, box.value].filter(Boolean).join('\n');
      ctx.keep(draftKey(), box.value);
    },
    focus: () => box.focus(),
  };
}
