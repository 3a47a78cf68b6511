// The text box of the Core: one line that grows with its text.
import { keepFields } from '../../controls/kept-fields.ts';
import { iconEl } from '../../look/icons.ts';
import { onEnter } from '../../shared/keys.ts';
import { h, type GhostHandle, type ScreenContext } from '../host/index.ts';
import { t } from './words.ts';

export function messageBox(ctx: ScreenContext, send: (text: string) => Promise<boolean>) {
  const box = h('textarea', { rows: 1, placeholder: t('placeholder'), ariaLabel: t('placeholder') });
  const submit = h('button.primary', { ariaLabel: t('send'), title: t('send') }, iconEl('send', 16));
  const node = h('form.core-form', box, submit);

  const turn = () => void (box.dir = box.value ? 'auto' : ctx.rtl ? 'rtl' : 'ltr');

  turn();

  box.oninput = turn;
  box.onkeydown = onEnter(() => node.requestSubmit());
  const kept = keepFields(node, { ...ctx.copyOf('message'), fields: { box } });
  node.onsubmit = (event) => {
    event.preventDefault();
    const { value } = box;
    if (value.trim()) void kept.sendAway(() => send(value));
  };

  return {
    node,
    focus: () => box.focus(),
    setDisabled: (isDisabled: boolean) => void (box.disabled = isDisabled),
    suggest: (options: {
      agentId(): string;
      recent(): { role: string; content: string }[];
    }): GhostHandle | undefined =>
      ctx.window.attachComposerGhost(box, {
        ...options,
        lang: () => ctx.lang,
        surface: 'core',
        signal: ctx.signal,
        wrapClass: 'core-textwrap',
        afterAccept: turn,
      }),
  };
}
