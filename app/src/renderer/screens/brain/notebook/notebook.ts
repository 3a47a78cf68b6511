// The view of one notebook: its name, its menu and its tabs.
import { backButton } from '../../../controls/back-button.ts';
import { openMenu } from '../../../controls/floating-menu.ts';
import { tabs } from '../../../controls/tabs.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../host/index.ts';
import type { Brain, NotebookLink } from '../brain.ts';
import { openAccessLog } from '../governance/access-log.ts';
import { openPolicy } from '../governance/policy.ts';
import { queryLogs } from '../governance/query-logs.ts';
import type { Changes } from '../library/changes.ts';
import { conversation } from '../questions/conversation.ts';
import { t } from '../words.ts';
import { openNotebookState } from './open-notebook.ts';
import type { TabView } from './tab-view.ts';
import { notebookTabs } from './tabs.ts';

export type NotebookView = ReturnType<typeof notebookView>;

export function notebookView(brain: Brain, changes: Changes, link: NotebookLink, goBack: () => void) {
  const { routes } = brain;
  const heading = h('h2', { dir: 'auto' });
  const content = h('.brain-notebook');
  const views = new Map<string, TabView>();
  let bar: ReturnType<typeof tabs> | undefined;
  const labels: (() => void)[] = [];

  const { book, start, close } = openNotebookState(brain, link);
  const talk = conversation(brain, book);
  const logs = queryLogs(brain, book, () => bar && update());

  function makeTabs() {
    const rows = notebookTabs.map(({ id, label, isOffered, make }) => {
      const text = new Text();
      labels.push(() => {
        text.data = label(book);
        const tab = text.parentElement;
        if (tab && isOffered) tab.hidden = !isOffered(brain);
      });
      return {
        id,
        label: text,
        paint(panel: HTMLElement) {
          const view = make({ brain, book, talk, logs });
          views.set(id, view);
          panel.append(view.node);
        },
      };
    });
    const made = tabs(rows, ({ id }) => views.get(id)?.enter?.());
    content.append(made.node);
    return made;
  }

  book.showTab = (id) => bar?.select(id);
  book.showSource = (id) => {
    bar?.select('sources');
    views.get('sources')?.select?.(id);
  };

  function showTitle(title: string) {
    book.title = title;
    heading.textContent = title || t('untitled');
  }

  const more = button('', t('more'), () =>
    openMenu(
      more,
      [
        { label: t('rename'), icon: 'edit', run: () => changes.renameNotebook(book) },
        { label: t('share_copy'), icon: 'link', run: () => changes.copyLink(changes.notebookAddress(book)) },
        { label: t('access_log'), icon: 'list', run: () => openAccessLog(brain, book.id) },
        { label: t('redaction_policy'), icon: 'shield', run: () => openPolicy(brain, book.id) },
      ],
      { align: 'end' },
    ),
  );
  more.ariaHasPopup = 'menu';

  function update() {
    bar ??= makeTabs();
    for (const paint of labels) paint();
    for (const view of views.values()) view.update?.();
    return content;
  }

  showTitle(link.title);
  void routes.noteVisit(link.id).catch(() => {}); // if this fails, only the access log lacks the visit
  const page = h(
    '.ns-page.wide',
    h('.ns-stack', backButton(t('back'), goBack), h('.brain-notebook-head', heading, more)),
    start(update),
  );

  /** What the owner is looking at, in words for the agents, such as "Notebook: Office / Price list (Sources)". */
  function placeOf() {
    const tab = notebookTabs.find(({ id }) => id === bar?.current());
    const source = views.get('sources')?.place?.();
    const name = `${t('notebook')}: ${book.title || t('untitled')}${source ? ` / ${source}` : ''}`;
    return tab ? `${name} (${tab.name()})` : name;
  }

  return { id: link.id, book, node: page, reload: book.reload, showTitle, placeOf, close };
}
