// Edits one file of an app as text. The text area is reused when the same file is opened again, because the browser
// takes seconds to lay out a megabyte.
import { earlierChangesNote } from '../../controls/earlier-changes-note.ts';
import { mergeBeforeSave } from '../../controls/save-over.ts';
import { loadingNote } from '../../controls/load-notes.ts';
import { troubleNote } from '../../controls/old-note.ts';
import { framePainted } from '../../shared/frame-painted.ts';
import { changedLines, mergedLines } from '../../shared/merged-lines.ts';
import { fill, h } from '../host/index.ts';
import { button, errorNote, refusalOf, toast, type MakingContext } from '../kits/making/index.ts';
import type { OpenApp } from './open-app.ts';
import type { OpenFile } from './routes.ts';
import { asInFile, asTyped, type unsavedEdits } from './unsaved-edits.ts';
import { t } from './words.ts';

interface Around {
  edits: ReturnType<typeof unsavedEdits>;
  /** Called when the file's unsaved edits have changed. */
  onEdit(): void;
  onDeleted(path: string): void;
}

export function editor(ctx: MakingContext, app: OpenApp, { edits, onEdit, onDeleted }: Around) {
  const head = h('.ns-row.studio-file-head');
  const trouble = h('div');
  const line = h('div');
  const content = h('.studio-file-body');
  const node = h('section.studio-editor', head, line, trouble, content);
  const begin = ctx.newest();
  let file: OpenFile | undefined;
  let area: HTMLTextAreaElement | undefined;
  /** The platform's text, with line ends as a text area has them. */
  let saved = '';
  let saysChanged = false;

  const save = button(t('save'), write, { kind: 'primary' });
  const remove = button(t('w:common.delete'), askToDelete, { kind: 'danger', icon: 'trash' });

  function close(instead?: Node) {
    begin();
    file = area = undefined;
    fill(head);
    fill(line);
    fill(trouble);
    saysChanged = false;
    fill(content, instead);
  }

  /** Opens a file. If the file is already open, its text is read again and its text area reused. */
  async function open(path: string) {
    if (file?.path !== path) close(loadingNote());
    const isWanted = begin();
    let read: OpenFile;
    try {
      read = await fileNow(path);
    } catch (failure) {
      if (!isWanted()) return;
      const note = errorNote(failure, () => open(path), t('ck_file_load_failed'));
      if (!file) return close(note);
      fill(trouble, note);
      saysChanged = false;
      return;
    }
    if (!isWanted()) return;
    await framePainted(); // lets the loading note appear first
    if (isWanted()) show(read);
  }

  /** A file deleted elsewhere stays open while it has unsaved edits. */
  const fileNow = (path: string): Promise<OpenFile> =>
    app.routes.file(path).catch((failure: unknown) => {
      if (refusalOf(failure).status !== 404 || !edits.get(path)) throw failure;
      return { path, content: '', type: (file?.path === path && file.type) || 'file', isGone: true };
    });

  function show(read: OpenFile) {
    file = read;
    saved = asTyped(read.content);
    followChange(read.path);
    const text = edits.get(read.path)?.text ?? saved;
    if (area?.dataset.path !== read.path) {
      fill(content, (area = codeArea(read.path, text)));
      fill(line, earlierChangesNote(edits.of(read.path), dropEdits));
      fill(head, h('bdi.literal.ns-grow', { dir: 'ltr' }, read.path), remove, save);
    } else if (area.value !== text) area.value = text;
    if (!saysChanged) fill(trouble); // clears an earlier failure, but not the note about a change from elsewhere
    paintState();
  }

  /** Merges changes from elsewhere into the owner's edits, unless the owner is typing in the file. */
  function followChange(path: string) {
    const edit = edits.get(path);
    if (!edit) return;
    const isTyping = area?.dataset.path === path && area === document.activeElement;
    const text = isTyping ? edit.text : mergedLines(edit.base, edit.text, saved);
    if (text === saved) edits.delete(path);
    else if (text !== undefined && !isTyping) edits.set(path, { text, base: saved });
  }

  function codeArea(path: string, text: string) {
    const made = h('textarea.studio-code', {
      dir: 'ltr',
      spellcheck: 'false',
      wrap: 'off',
      autocapitalize: 'off',
      ariaLabel: path,
      dataset: { path },
      value: text,
    });
    made.oninput = () => {
      if (made.value === saved) edits.delete(path);
      else edits.set(path, { text: made.value, base: edits.get(path)?.base ?? saved });
      paintState();
      onEdit();
    };
    return made;
  }

  function paintState() {
    const edit = file && edits.get(file.path);
    save.disabled = !edit;
    const hasChangedBeneath = !!edit && edit.base !== saved;
    if (saysChanged === hasChangedBeneath) return; // or screen readers would repeat the note at each keystroke
    saysChanged = !saysChanged;
    const discard = button(t('cr_st_drop_edits'), dropEdits, { kind: 'plain' });
    fill(trouble, saysChanged && troubleNote(t('cr_st_changed_beneath'), discard));
  }

  function dropEdits() {
    if (!file || !area) return;
    edits.delete(file.path);
    if (file.isGone) return onDeleted(file.path);
    area.value = saved;
    paintState();
    onEdit();
  }

  async function write() {
    if (!file || !area) return;
    const own = file;
    const mine = area.value;
    const { base } = edits.get(own.path) ?? { base: saved };
    let sent: OpenFile;
    let text: string;
    try {
      const merged = await withLatest(own, mine, base);
      if (!merged) return;
      if (merged.isGone) {
        edits.delete(own.path);
        return onDeleted(own.path);
      }
      ({ text } = merged);
      sent = { ...own, content: asInFile(text, own), isGone: false };
      await app.routes.saveFile(sent);
    } catch (failure) {
      ctx.host.toastFailure(failure);
      return;
    }
    toast(t('cr_st_saved'), 'ok');
    // keep what was typed during the save as unsaved
    const latest = edits.get(own.path)?.text ?? mine;
    const left = mergedLines(mine, latest, text) ?? latest;
    if (left === text) edits.delete(own.path);
    else edits.set(own.path, { text: left, base: text });
    if (area?.dataset.path === own.path && area.value !== left) area.value = left;
    if (file === own) {
      file = sent;
      saved = text;
      paintState();
    } else if (file?.path === own.path) void open(own.path); // opened again during the save, perhaps with the old text
    onEdit();
  }

  /**
   * Merges the owner's edits with those of agents. If both changed the same lines, the owner chooses. In the result,
   * `isGone` means that the file was deleted elsewhere and that the owner accepts this.
   */
  async function withLatest({ path }: OpenFile, mine: string, base: string) {
    let merged: string | undefined;
    let isGone = false;
    let isTheirs = false;
    const value = await mergeBeforeSave<{ text: string }>(
      {
        mergeRecord({ text }) {
          merged = mergedLines(base, mine, text);
          return { text: merged ?? mine };
        },
        clashes: () => (merged === undefined ? ['text'] : []),
        change: () => (isTheirs = true),
        keepMine() {},
      },
      {
        async read() {
          const now = await fileNow(path);
          isGone = !!now.isGone;
          return { text: asTyped(now.content) };
        },
        nameOf: () => path,
        sayValue: (_, text) =>
          isGone && text === '' ? t('seen_gone') : changedLines(base, String(text)) || '–',
        signal: ctx.host.signal,
      },
    );
    return value && { ...value, isGone: isGone && isTheirs };
  }

  async function askToDelete() {
    const path = file?.path ?? '';
    const isSure = await ctx.confirmDo(
      t('w:common.delete'),
      t('cr_st_delete_file', { path }),
      t('w:common.delete'),
    );
    if (!isSure || !path) return;
    try {
      await app.routes.deleteFile(path);
    } catch (failure) {
      ctx.host.toastFailure(failure);
      return;
    }
    edits.delete(path);
    onDeleted(path);
  }

  return { node, open, close };
}
