// The text editor for agreements. It is loaded when its dialog opens.
import { Editor, Extension, Mark, type JSONContent } from '@tiptap/core';
import { DOMParser as SliceParser } from '@tiptap/pm/model';
import TextAlign from '@tiptap/extension-text-align';
import StarterKit from '@tiptap/starter-kit';
import { cleanEditorHtml, plainTextToHtml } from './clean-html.ts';

const BLOCKS = ['paragraph', 'heading', 'listItem', 'blockquote'];

const Direction = Extension.create({
  name: 'direction',
  addGlobalAttributes: () => [
    {
      types: BLOCKS,
      attributes: {
        dir: {
          default: null,
          parseHTML: (element) => element.getAttribute('dir') || element.style.direction || null,
          renderHTML: ({ dir }) => (dir ? { dir } : {}),
        },
      },
    },
  ],
});

const raised = (name: string, tag: 'sub' | 'sup') =>
  Mark.create({ name, parseHTML: () => [{ tag }], renderHTML: () => [tag, 0] });

const extensions = [
  StarterKit.configure({
    heading: { levels: [1, 2, 3] },
    code: false,
    codeBlock: false,
    horizontalRule: false,
    link: false,
    trailingNode: false,
  }),
  TextAlign.configure({
    types: ['paragraph', 'heading'],
    alignments: ['left', 'right', 'center', 'justify', 'start', 'end'],
  }),
  Direction,
  raised('subscript', 'sub'),
  raised('superscript', 'sup'),
];

export type AgreementArea = ReturnType<typeof openArea>;

interface AreaOptions {
  label: string;
  placeholder: string;
  dir: 'ltr' | 'rtl';
  /** Called when a pasted table was turned into paragraphs. */
  onTable(): void;
  /** The text to begin with, as `content()` returned it earlier. */
  content?: JSONContent;
  onEdit(): void;
}

export function openArea(
  element: HTMLElement,
  { label, placeholder, dir, content, onTable, onEdit }: AreaOptions,
) {
  const showHint = () => (element.dataset.hint = editor.isEmpty ? placeholder : '');
  const editor = new Editor({
    element,
    extensions,
    content,
    injectCSS: false,
    onUpdate() {
      showHint();
      onEdit();
    },
    editorProps: {
      attributes: { 'aria-label': label, role: 'textbox', 'aria-multiline': 'true', dir },
      // returning true keeps the Escape key from the text editor, so that the key closes the dialog
      handleDOMEvents: { keydown: (_view, event) => event.key === 'Escape' },
      transformPastedHTML(html) {
        if (/<table[\s>]/i.test(html)) onTable();
        return cleanEditorHtml(html);
      },
      clipboardTextParser(text, _context, _isPlain, { state }) {
        const holder = document.createElement('div');
        holder.innerHTML = cleanEditorHtml(plainTextToHtml(text.replace(/\r\n?/g, '\n')));
        return SliceParser.fromSchema(state.schema).parseSlice(holder, { preserveWhitespace: true });
      },
    },
  });
  showHint();
  const act = () => editor.chain().focus();

  return {
    focus: () => editor.commands.focus(),
    end: () => editor.destroy(),
    content: () => editor.getJSON(),
    /** The text as it may be sent: only with allowed tags and styles. */
    html: () => cleanEditorHtml(editor.getHTML()),
    text: () => editor.getText().trim(),
    block(level: string) {
      if (level === 'p') act().setParagraph().run();
      else
        act()
          .setHeading({ level: Number(level) as 1 | 2 | 3 })
          .run();
    },
    toggle: (mark: 'bold' | 'italic' | 'underline' | 'strike') => act().toggleMark(mark).run(),
    list: (isNumbered: boolean) =>
      isNumbered ? act().toggleOrderedList().run() : act().toggleBulletList().run(),
    align: (side: string) => act().setTextAlign(side).run(),
    /** Sets the writing direction of the paragraph in which the selection begins. */
    direct(way: string) {
      const { $from } = editor.state.selection;
      act()
        .command(({ tr }) => {
          tr.setNodeAttribute($from.before($from.depth), 'dir', way || null);
          return true;
        })
        .run();
    },
    clear: () => act().unsetAllMarks().run(),
    insert: (text: string) =>
      act()
        .insertContent(cleanEditorHtml(plainTextToHtml(text)))
        .run(),
  };
}
