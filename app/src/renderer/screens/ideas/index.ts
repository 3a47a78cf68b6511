// Ideas for apps: the platform's library by category, and new ones generated for a topic that the owner enters.
import './ideas.css';
import { keepFields } from '../../controls/kept-fields.ts';
import { troubleNote } from '../../controls/old-note.ts';
import { iconEl } from '../../look/icons.ts';
import { button } from '../../shared/element.ts';
import { errorText, h, openOrder, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { heldIdeas, type Generated, type HeldIdeas } from './held-ideas.ts';
import { ideaList } from './idea-list.ts';
import { openIdeaSheet } from './idea-sheet.ts';
import { categories, type AppIdea } from './ideas.ts';
import { ideaRoutes } from './routes.ts';
import { t } from './words.ts';

export { words } from './words.ts';

/** The next page is loaded at this distance from the end of the list, in pixels. */
const NEAR_END = 400;

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const paint = () => parts.forEach((part) => part.paint());
  const routes = ideaRoutes(ctx);
  const held = heldIdeas(routes, ctx.newest(), paint, ctx.begun<Generated[]>('generated', []));
  const refresh = () => held.start(held.state.filter);
  const parts = [
    directionForm(ctx, held, routes.generate),
    categoryChips(held),
    troubleBox(held),
    ideaList(held, openIdea),
  ];
  let opened: { idea: AppIdea; sheet: HTMLDialogElement } | undefined;

  function openIdea(idea: AppIdea) {
    opened = { idea, sheet: openIdeaSheet(ctx, root, idea).node };
  }

  function placeOf() {
    const { filter } = held.state;
    if (opened?.sheet.open) return t('place_idea', { title: opened.idea.title });
    return filter ? t('place_category', { name: t(`cat_${filter}`) }) : '';
  }

  const intro = h('div', h('h2', t('intro_title')), h('p.muted', t('intro_sub')));
  root.append(
    h(
      '.ns-page.wide.ideas',
      intro,
      parts.map(({ node }) => node),
    ),
  );
  ctx.listen(root, 'scroll', () => {
    if (root.scrollHeight - root.scrollTop - root.clientHeight <= NEAR_END) void held.moreByScrolling();
  });
  void refresh();
  return { refresh, placeOf };
}

/** The form that generates ideas. A request that was sent goes on if the screen is left. */
function directionForm(
  ctx: ScreenContext,
  { take, fail, forgetTrouble }: HeldIdeas,
  make: (direction: string) => Promise<AppIdea[]>,
) {
  const hint = t('direction_placeholder');
  const box = h('input', { dir: 'auto', placeholder: hint, ariaLabel: hint, oninput: paint });
  const label = new Text();
  const generate = h('button.primary', iconEl('sparkle', 14), label);
  const order = openOrder<AppIdea[]>(ctx, 'ideas', { changed: paint, done: take, failed: fail });

  async function onsubmit(event: Event) {
    event.preventDefault();
    const direction = box.value.trim();
    if (!direction || order.isUnderWay()) return;
    forgetTrouble();
    await kept.save(async () => {
      let isDone = false;
      await order.place(async () => {
        const made = await make(direction);
        isDone = true;
        return made;
      });
      if (isDone) box.value = '';
      return isDone;
    });
    paint();
    // the box lost the focus while it was disabled
    if (document.activeElement === document.body) box.focus({ preventScroll: true });
  }

  function paint() {
    const isGenerating = order.isUnderWay();
    box.disabled = isGenerating;
    generate.disabled = isGenerating || !box.value.trim();
    label.data = t(isGenerating ? 'generating' : 'generate_ideas');
  }

  const node = h('form.ideas-direction', { onsubmit }, box, generate);
  const kept = keepFields(node, { ...ctx.copyOf('direction'), fields: { box } });
  ctx.onLeave(kept.leave);
  return { node, paint };
}

function categoryChips(held: HeldIdeas) {
  const chips = [undefined, ...categories].map((category) => {
    const press = () => held.start(category === held.state.filter ? undefined : category);
    return { category, chip: button('ns-chip', t(category ? `cat_${category}` : 'all'), press) };
  });
  return {
    node: h(
      '.ideas-chips',
      { role: 'group', ariaLabel: t('categories') },
      chips.map(({ chip }) => chip),
    ),
    paint() {
      for (const { category, chip } of chips) chip.ariaPressed = String(category === held.state.filter);
    },
  };
}

function troubleBox(held: HeldIdeas) {
  const sentence = new Text();
  const retry = button('', t('request_retry'), held.retry);
  const node = troubleNote(sentence, retry);
  node.classList.add('ideas-trouble');
  return {
    node,
    paint() {
      const { trouble, ideas } = held.state;
      node.hidden = !trouble;
      // this button only loads the list; after a failed generation that helps only if the list is empty
      retry.hidden = trouble?.key === 'generate_failed' && ideas.length > 0;
      sentence.textContent = trouble ? errorText(trouble.failure, t(trouble.key)) : '';
    },
  };
}
