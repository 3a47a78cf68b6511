// The owner's avatars: talking characters that visitors of a website meet in a live call.
import './avatars.css';
import { fill, h, repaint } from '../host/index.ts';
import { button, livePart, note, screen, type MakingContext } from '../kits/making/index.ts';
import { askForKey } from './connection.ts';
import { editorView } from './editor/editor-view.ts';
import { makeEditor } from './editor/editor.ts';
import { libraryView } from './library-view.ts';
import { openLibrary } from './library.ts';
import { chipLabel } from './minutes/balance.ts';
import { minutesDialog } from './minutes/minutes-dialog.ts';
import { learnSite } from './site.ts';
import { t, words as ownWords } from './words.ts';

function build(root: HTMLElement, ctx: MakingContext) {
  const library = openLibrary(ctx, paint);
  const { memory } = library;
  const editor = makeEditor(library);
  const all = libraryView(library, editor);
  let editing: ReturnType<typeof editorView> | undefined;

  async function openMinutes() {
    await minutesDialog(library);
    if (ctx.alive) await library.readMinutesLeft();
  }
  async function connect() {
    if (!(await askForKey(library))) return;
    memory.isConnected = true;
    paint();
  }

  const chip = livePart(
    'av-chip',
    () => [memory.isManaged, memory.isConnected, memory.balance],
    () => {
      const { isManaged, isConnected, balance } = memory;
      const isLit = isManaged ? !!balance && balance.publicSeconds > 0 : isConnected;
      const made = isManaged
        ? button(chipLabel(balance), openMinutes, {
            kind: 'plain',
            icon: 'clock',
            small: true,
            title: t('a:minutesCopy.title'),
          })
        : button(t(isConnected ? 'a:avatarCopy.connected' : 'a:avatarCopy.connection'), connect, {
            kind: 'plain',
            icon: 'gear',
            small: true,
          });
      made.prepend(h('span.av-dot', { class: isLit && 'lit' }));
      return made;
    },
  );
  const main = h('div', { tabIndex: -1 });
  fill(
    root,
    h(
      '.avatars',

      h('.ns-row.av-top', h('p.ns-faint.ns-grow', 'Zevovozo / ', h('b', t('a:avatarCopy.title'))), chip.node),
      main,
    ),
  );

  function show(node: HTMLElement) {
    if (main.firstChild !== node) repaint(main, () => node);
  }
  function paint() {
    if (!ctx.alive) return;
    chip.update();
    if (memory.isDenied)
      return show(
        h(
          'section.ns-card.ns-stack',
          h('h2', t('a:avatarCopy.title')),
          note(t('a:avatarCopy.avatar_access_denied'), 'error'),
        ),
      );
    if (memory.open) {
      if (editing?.own !== memory.open) editing = editorView(editor, openMinutes);
      editing.update();
      return show(editing.node);
    }
    editing = undefined;
    all.update();
    ctx.setPlace(t('a:avatarCopy.title'));
    show(all.node);
  }
  paint();
  const reload = () => library.reload().catch(() => {}); // the list shows the failure
  void reload();
  ctx.whenOutdated(reload);
  return { refresh: () => !library.isReading() && reload() };
}

export const { words, mount } = screen({
  words: { load: async () => void (await Promise.all([ownWords.load(), learnSite()])) },
  mount: build,
});
