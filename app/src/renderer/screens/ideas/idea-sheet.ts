// One idea in full, with a button that puts its prompt into the chat's message box, for the owner to send.
import { busyButton } from '../../controls/busy-button.ts';
import { badge, fill, h, type ScreenContext } from '../host/index.ts';
import { aspects, composedPrompt, marks, type AppIdea } from './ideas.ts';
import { t } from './words.ts';

export function openIdeaSheet(ctx: ScreenContext, box: HTMLElement, idea: AppIdea) {
  const composed = composedPrompt(idea, t);
  const prompt = h('textarea', {
    rows: 7,
    dir: ctx.rtl ? 'rtl' : 'ltr',
    ariaLabel: t('edit_prompt'),
    value: composed,
  });
  const startButton = busyButton('primary', t('start_app'), start);
  startButton.autofocus = true;

  const sheet = ctx.sheet({
    over: box,
    title: idea.title,
    body: h(
      '.idea-sheet',
      h('div', badge(t(`cat_${idea.category}`), 'accent')),
      aspects.map((aspect) => h('section', h('h3', t(aspect)), h('p', { dir: 'auto' }, idea[aspect]))),
      idea.tags.length > 0 &&
        h(
          '.idea-tags',
          idea.tags.map((tag) => badge(tag)),
        ),
      h('details', h('summary', t('edit_prompt')), prompt),
    ),
    actions: startButton,
    keeps: { ...ctx.copyOf('idea', idea.id), fields: { prompt } },
  });
  fill(
    sheet.heading,
    h('span.idea-mark', { ariaHidden: 'true' }, marks[idea.category]),
    h('bdi', idea.title),
  );

  async function start() {
    startButton.textContent = t('starting');
    try {
      await handOver(`${t('build_system')}: ${(prompt.value || composed).trim()}`);
    } catch (failure) {
      ctx.toastFailure(failure);
    }
    startButton.textContent = t('start_app');
  }

  async function handOver(text: string) {
    const { ensureChatAgent, wayTo, boxDraft, editBox } = ctx.window;
    const agent = await ensureChatAgent().catch(() => '');
    if (!sheet.node.open) return;
    if (!agent) {
      ctx.toast(t('need_agent'));
      return void wayTo('btn-new-agent')?.();
    }
    const draft = boxDraft().text.trim();
    if (draft && draft !== text.trim() && !(await ctx.confirm(t('replace_draft'), { ok: t('replace') })))
      return;
    sheet.close();
    editBox({ text });
    ctx.toast(t('start_ready'), 'ok');
  }

  return sheet;
}
