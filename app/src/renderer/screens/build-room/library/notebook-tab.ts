import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { openCopy } from '../../../controls/working-copy.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { onEnter } from '../../../shared/keys.ts';
import { fill, h } from '../../host/index.ts';
import { button, field, input, select, textarea } from '../../kits/making/index.ts';
import { t } from '../words.ts';
import { LONGEST_TEXT, MOST_TASKS, type Task } from './record.ts';
import type { LibraryWindow, TabView } from './tab.ts';

/** Notes and tasks of the conversation, and the brief of its project. Nothing is stored before "Save". */
export function notebookTab({ room, conversation, say, askBeforeLeaving, useText }: LibraryWindow): TabView {
  const { ctx, library } = room;
  const { id } = conversation.state;
  const { conversations, notebooks, briefs } = library.current;
  const folder = conversations.get(id)?.folder ?? '';
  const copy = openCopy(ctx.host.copyOf('notebook', id), {
    project: folder,
    /** The project whose stored brief was read into `brief`. The owner may have typed another name into `project`. */
    loaded: folder,
    brief: briefs.get(folder) ?? '',
    notes: notebooks.get(id)?.notes ?? '',
    tasks: notebooks.get(id)?.tasks ?? [],
    next: '',
  });
  askBeforeLeaving(copy);
  let tasks: Task[] = [];
  let loaded = '';

  const project = input({ maxLength: 80, oninput: changed });
  const brief = textarea({ maxLength: LONGEST_TEXT, oninput: changed });
  const notes = textarea({ maxLength: LONGEST_TEXT, oninput: changed });
  const chooser = select([], '', { onchange: choose, ariaLabel: t('cr_wr_nb_choose') });
  const save = button(t('save'), write, { kind: 'primary' });
  const insert = (box: HTMLTextAreaElement) =>
    button(t('cr_wr_lib_insert'), () => box.value.trim() && useText(box.value), {
      kind: 'plain',
      small: true,
    });

  const list = h('ul.wr-rows', { tabIndex: -1 });
  const rows = rowsById<Task>(list, taskRow, list);
  const next = input({ maxLength: 300, ariaLabel: t('cr_wr_nb_add'), oninput: changed });
  next.onkeydown = onEnter(addTask);

  const written = () => ({
    ...{ project: project.value, loaded, brief: brief.value },
    ...{ notes: notes.value, tasks, next: next.value },
  });
  function changed() {
    copy.change(written());
    say(copy.isBegun() ? t('cr_wr_unsaved') : '');
    paintSave();
  }
  function fillIn(value: ReturnType<typeof written>) {
    [project.value, brief.value] = [value.project, value.brief];
    [notes.value, next.value] = [value.notes, value.next];
    loaded = value.loaded;
    tasks = structuredClone(value.tasks);
    rows.show(tasks);
    paintSave();
  }

  const paintSave = () => void (save.disabled = !!brief.value.trim() && !project.value.trim());

  function offerProjects() {
    fill(
      chooser,
      h('option', { value: '' }, t('cr_wr_nb_choose')),
      ...[...library.current.briefs.keys()].map((name) => h('option', { value: name }, name)),
    );
  }

  async function choose() {
    const name = chooser.value;
    chooser.value = '';
    const stored = library.current.briefs;
    const isOther = !!brief.value.trim() && brief.value !== (stored.get(project.value.trim()) ?? '');
    if (
      isOther &&
      !(await ctx.confirmDo(t('cr_wr_nb_title'), t('cr_wr_nb_replace_typed'), t('cr_wr_continue')))
    )
      return;
    project.value = loaded = name;
    brief.value = stored.get(name) ?? '';
    changed();
  }

  function taskRow(task: Task): LiveRow<Task> {
    const box = h('input', { type: 'checkbox', checked: task.done });
    box.onchange = () => {
      tasks = tasks.map((one) => (one.id === task.id ? { ...one, done: box.checked } : one));
      changed();
    };
    const remove = button('', () => removeTask(task), {
      icon: 'close',
      small: true,
      title: `${t('w:common.delete')}: ${task.text}`,
    });
    return {
      row: h(
        'li.ns-row',
        h('label.ns-row.ns-grow', box, h('span', { dir: 'auto', 'data-row-name': '' }, task.text)),
        remove,
      ),
    };
  }

  function removeTask({ id: of }: Task) {
    tasks = tasks.filter((one) => one.id !== of);
    rows.show(tasks);
    changed();
  }

  function addTask() {
    const text = next.value.trim();
    if (!text || tasks.length >= MOST_TASKS) return;
    tasks = [...tasks, { id: crypto.randomUUID(), text, done: false }];
    next.value = '';
    rows.show(tasks);
    changed();
  }

  async function write() {
    const name = project.value.trim();
    const there = library.current.briefs.get(name);
    // ask before replacing a stored brief that the owner hasn't seen here
    const isUnseen = !!name && name !== loaded && !!there && there !== brief.value;
    if (
      isUnseen &&
      !(await ctx.confirmDo(t('cr_wr_nb_title'), t('cr_wr_nb_replace_brief', { name }), t('replace')))
    )
      return;
    const isSaved = library.update((held) => {
      if (id) {
        const filing = held.conversations.get(id) ?? { folder: '', pinned: false, archived: false };
        held.conversations.set(id, { ...filing, folder: name });
        held.notebooks.set(id, { notes: notes.value, tasks });
      }
      if (name) held.briefs.set(name, brief.value);
    });
    say(t('saved'));
    if (!isSaved) return;
    loaded = name;
    copy.mergeRecord({ ...written(), next: '' });
    offerProjects();
  }

  fillIn(copy.value());
  offerProjects();
  return {
    node: h(
      '.ns-stack',
      earlierChangesNote(copy, fillIn),
      h('p.muted', t('cr_wr_nb_hint')),
      h('.ns-row', h('.ns-grow', field(t('cr_wr_nb_project'), project)), chooser),
      field(t('cr_wr_nb_brief'), brief),
      h('.ns-row', insert(brief)),
      id
        ? [
            field(t('cr_wr_dl_notes'), notes),
            h('.ns-row', insert(notes)),
            h('h3', t('cr_wr_nb_tasks')),
            list,
            h('.ns-row', h('.ns-grow', next), button(t('cr_wr_nb_add'), addTask, { kind: 'plain' })),
          ]
        : h('p.muted', t('cr_wr_nb_missing')),
      h('.ns-row.wr-save', save),
    ),
  };
}
