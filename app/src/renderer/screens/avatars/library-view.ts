// The view of all avatars: a button for a new one, a search, and the avatars' cards.
import { h, repaint, searchInput, waitingNote } from '../host/index.ts';
import { button, errorNote, icon, livePart, type Child } from '../kits/making/index.ts';
import { formatNumber } from '../../words/figures.ts';
import { dashboard } from './dashboard/dashboard.ts';
import type { Editor } from './editor/editor.ts';
import type { Library } from './library.ts';
import { failureWords, t } from './words.ts';

export function libraryView(library: Library, editor: Editor) {
  const { memory } = library;
  const create = () => editor.openAvatar();
  const all = dashboard(library, { edit: editor.openAvatar });
  const search = searchInput(t('ck_search_avatars'), {
    value: memory.query,
    oninput() {
      memory.query = search.value;
      all.search();
    },
  });
  const newAvatar = () => button(t('a:avatarCopy.new'), create, { kind: 'primary', icon: 'plus' });

  const hero = h(
    'section.ns-card.av-hero',
    h('p.ns-faint', t('a:avatarCopy.eyebrow')),
    h('h2', t('a:avatarCopy.subtitle')),
    h('p.muted', t('a:avatarCopy.intro')),
    h('.ns-row', newAvatar()),
    h('p.ns-faint.av-engine', icon('sparkle', 14), ' ', t('a:avatarCopy.varnock')),
  );
  const trouble = livePart(
    '',
    () => [!!memory.failure, memory.failure && failureWords(memory.failure)],
    (): Child => {
      if (!memory.failure) return null;
      const told = errorNote(memory.failure, () => library.reload().catch(() => {}));
      told.querySelector('[role=alert]')!.textContent = failureWords(memory.failure);
      return told;
    },
  );
  const count = h('span.ns-badge');
  const list = h('div');
  const head = h('.ns-row', h('h2.ns-grow', t('a:avatarCopy.all'), ' ', count), h('.av-search', search));

  function content(): Child {
    const { avatars, isKnown, failure } = memory;
    if (avatars.length) return all.node;
    if (!isKnown) return !failure && waitingNote(t('a:avatarCopy.loading'));
    return h(
      '.empty',
      icon('camera', 28),
      h('strong', t('a:avatarCopy.empty')),
      h('p', t('a:avatarCopy.emptyHelp')),
      button(t('a:avatarCopy.new'), create, { icon: 'plus', kind: 'plain' }),
    );
  }

  return {
    node: h('.av-library', hero, trouble.node, head, list),
    update() {
      trouble.update();
      count.textContent = formatNumber(memory.avatars.length);
      // until the list is read, a count of 0 would be wrong
      count.hidden = !memory.isKnown && !memory.avatars.length;
      repaint(list, content);
      if (memory.avatars.length) all.update();
    },
  };
}
