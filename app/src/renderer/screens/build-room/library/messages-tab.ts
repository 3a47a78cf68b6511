import { copyText } from '../../../shared/copy-text.ts';
import { fill, h, repaint } from '../../host/index.ts';
import { button, download, select } from '../../kits/making/index.ts';
import type { Message } from '../conversation/messages.ts';
import { transcriptJson, transcriptMarkdown } from '../model/transcript.ts';
import { finder } from '../parts.ts';
import { t } from '../words.ts';
import type { LibraryWindow, TabView } from './tab.ts';

const SHORT = 420;
const BEGINNING = 180;

/** The messages of the open conversation, to search, bookmark, save as a file, or hand on to the message box. */
export function messagesTab(window: LibraryWindow): TabView {
  const { room, conversation, say, useText, close, goTo } = window;
  const { library } = room;
  const { state } = conversation;
  const { ticked } = window.kept;
  let query = '';
  const saved = h('input', { type: 'checkbox', onchange: paint });
  const role = select(
    [
      { value: '', label: t('cr_wr_all') },
      { value: 'user', label: t('cr_wr_lib_mine') },
      { value: 'assistant', label: t('cr_wr_lib_agent_replies') },
    ],
    '',
    { onchange: paint, ariaLabel: t('cr_wr_lib_messages') },
  );
  const count = h('span.ns-faint.ns-grow', { role: 'status' });
  const useWord = h('span');
  const use = button(useWord, handOff, { kind: 'plain', small: true });
  const list = h('ul.wr-rows', { tabIndex: -1 });

  const save = (name: string, textOf: (messages: Message[]) => string) => {
    const made = button(
      name === 'conversation.md' ? 'Markdown' : 'JSON',
      () => download(new Blob([textOf(state.messages)], { type: 'text/plain;charset=utf-8' }), name),
      { kind: 'plain', small: true },
    );
    made.disabled = !state.messages.length;
    return made;
  };

  const marked = () => library.current.bookmarks.get(state.id) ?? [];
  const speaker = (message: Message) => t(message.role === 'user' ? 'cr_wr_lib_user' : 'cr_wr_lib_agent');

  function bookmark(id: string) {
    library.update(({ bookmarks }) => {
      const held = bookmarks.get(state.id) ?? [];
      bookmarks.set(state.id, held.includes(id) ? held.filter((one) => one !== id) : [...held, id]);
    });
    say('');
    paint();
  }

  async function copy(text: string) {
    const isCopied = await copyText(text);
    say(isCopied ? t('w:common.copied') : t('ck_copy_failed'));
  }

  function handOff() {
    const chosen = state.messages.filter(({ id }) => ticked.has(id));
    const said = chosen.map((message) => `${speaker(message)}:\n${message.text}`);
    return useText([t('cr_wr_handoff_intro'), ...said, `${t('cr_wr_handoff_end')} `].join('\n\n'));
  }

  function paintSelection() {
    fill(useWord, `${t('cr_wr_lib_use_selected')} (${ticked.size})`);
    use.disabled = !ticked.size;
  }

  function paint() {
    const isFound = finder(query);
    const marks = new Set(marked());
    const found = state.messages.filter(
      (message) =>
        (!role.value || role.value === message.role) &&
        (!saved.checked || marks.has(message.id)) &&
        isFound(message.text),
    );
    fill(count, found.length ? `${found.length} ${t('cr_wr_lib_count')}` : t('cr_wr_no_matches'));
    repaint(list, () => found.map((message) => row(message, marks.has(message.id))));
    paintSelection();
  }

  function row(message: Message, isMarked: boolean) {
    const { id, text } = message;
    const box = h('input', {
      type: 'checkbox',
      checked: ticked.has(id),
      disabled: !id,
      ariaLabel: text.slice(0, 80),
    });
    box.onchange = () => {
      if (box.checked) ticked.add(id);
      else ticked.delete(id);
      paintSelection();
    };
    const small = { small: true } as const;
    const markWord = t(isMarked ? 'cr_wr_lib_unbookmark' : 'cr_wr_lib_bookmark');
    const mark = button('', () => bookmark(id), { ...small, icon: 'star', title: markWord, disabled: !id });
    mark.ariaPressed = String(isMarked);
    const isShort = text.length <= SHORT;
    const whole = h('p.ck-lines', { dir: 'auto', 'data-row-name': isShort && '' }, text);
    return h(
      'li.ns-stack',
      h(
        '.ns-row',
        h('label.ns-row', box, h('b', { 'data-row-name': '' }, speaker(message))),
        h('span.ns-grow'),
        mark,
        button(t('copy'), () => copy(text), small),
        button(t('cr_wr_lib_reuse'), () => useText(text), small),
        button(t('cr_wr_lib_jump'), () => jump(id), { ...small, disabled: !id }),
      ),
      isShort
        ? whole
        : h(
            'details',
            h('summary', { dir: 'auto', 'data-row-name': '' }, `${text.slice(0, BEGINNING)}…`),
            whole,
          ),
    );
  }

  function jump(id: string) {
    close();
    goTo(id);
  }

  return {
    node: h(
      '.ns-stack',
      h(
        '.ns-row',
        h('label.ns-row.ns-grow', saved, t('cr_wr_lib_saved')),
        t('cr_wr_lib_export'),
        save('conversation.md', transcriptMarkdown),
        save('conversation.json', transcriptJson),
      ),
      h('.ns-row', role, count, use),
      list,
    ),
    search(wanted) {
      query = wanted;
      paint();
    },
  };
}
