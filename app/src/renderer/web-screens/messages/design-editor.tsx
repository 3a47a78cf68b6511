// The rich-text editor for emails. It's loaded when the first design is shown.
import './design-editor.css';
import { Editor, Extension } from '@tiptap/core';
import Image from '@tiptap/extension-image';
import TextAlign from '@tiptap/extension-text-align';
import StarterKit from '@tiptap/starter-kit';
import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { Field, Icon, Popover, TextInput } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';

const TEXT_BLOCKS = ['paragraph', 'heading'];

/** The text direction of a paragraph, if somebody has set one. */
const Direction = Extension.create({
  name: 'paragraphDirection',
  addGlobalAttributes: () => [
    {
      types: TEXT_BLOCKS,
      attributes: {
        dir: {
          default: null,
          parseHTML: (element) => element.getAttribute('dir'),
          renderHTML: ({ dir }) => (dir ? { dir } : {}),
        },
      },
    },
  ],
});

/** Images stand in a line of text, and keep the size that the email's `style` gives them. */
const Picture = Image.extend({
  addAttributes() {
    return {
      ...this.parent?.(),
      style: { default: null, parseHTML: (element) => element.getAttribute('style') },
    };
  },
}).configure({ inline: true, allowBase64: true });

const extensions = [
  StarterKit.configure({
    trailingNode: false, // an empty paragraph at the end would change a message that was only opened
    link: { openOnClick: false, HTMLAttributes: { target: null, rel: null, class: null } },
  }),
  TextAlign.configure({ types: TEXT_BLOCKS }),
  Direction,
  Picture,
];

interface Props {
  html: string;
  /** Called only for the owner's own edits. */
  onEdit(html: string, text: string): void;
}

export default function DesignEditor({ html, onEdit }: Props) {
  const { say } = useI18n();
  const [box, setBox] = useState<HTMLElement | null>(null);
  const [editor, setEditor] = useState<Editor>();
  const [, follow] = useState(0);
  const shown = useRef('');
  const label = say('Design');

  const edited = useEffectEvent((one: Editor) => {
    shown.current = one.getHTML();
    onEdit(shown.current, one.getText());
  });

  useEffect(() => {
    if (!box) return undefined;
    const made = new Editor({
      element: box,
      extensions,
      editorProps: { attributes: { 'aria-label': label, role: 'textbox', 'aria-multiline': 'true' } },
      onUpdate: ({ editor: one }) => edited(one),
      onTransaction: () => follow((count) => count + 1),
    });
    shown.current = '';
    setEditor(made);
    return () => {
      setEditor(undefined);
      made.destroy();
    };
  }, [box, label]);

  // HTML that the parent passes in is shown, but isn't an edit of the owner's
  useEffect(() => {
    if (!editor || html === shown.current) return;
    shown.current = html;
    editor.commands.setContent(html, { emitUpdate: false });
  }, [editor, html]);

  return (
    <div className="msg-design">
      {editor && <Toolbar editor={editor} />}
      <div
        ref={setBox}
        className="msg-page"
        data-hint={!editor || editor.isEmpty ? say('Write a message, add an image and a link…') : undefined}
      />
    </div>
  );
}

function Toolbar({ editor }: { editor: Editor }) {
  const { say } = useI18n();
  const act = () => editor.chain().focus();
  const block = editor.isActive('heading')
    ? editor.getAttributes('heading')
    : editor.getAttributes('paragraph');
  const isRightToLeft = block.dir === 'rtl';

  const toggle = (label: string, face: ReactNode, isOn: boolean, run: () => unknown) => (
    <button
      type="button"
      className="ghost tiny-btn"
      aria-label={label}
      data-tip={label}
      aria-pressed={isOn}
      onClick={run}
    >
      {face}
    </button>
  );
  return (
    <div className="msg-tools" role="toolbar" aria-label={say('Text formatting')}>
      <select
        aria-label={say('Text style')}
        value={String(block.level ?? '')}
        onChange={({ target: { value } }) =>
          value
            ? act()
                .setHeading({ level: Number(value) as 2 | 3 })
                .run()
            : act().setParagraph().run()
        }
      >
        <option value="">{say('Normal text')}</option>
        <option value="2">{say('Heading')}</option>
        <option value="3">{say('Subheading')}</option>
        {![undefined, 2, 3].includes(block.level) && (
          <option value={block.level}>{say('Heading {0}', [block.level])}</option>
        )}
      </select>
      {toggle(say('Bold'), <b>B</b>, editor.isActive('bold'), () => act().toggleBold().run())}
      {toggle(say('Italic'), <i>I</i>, editor.isActive('italic'), () => act().toggleItalic().run())}
      {toggle(say('Underline'), <u>U</u>, editor.isActive('underline'), () => act().toggleUnderline().run())}
      {toggle(say('Numbered list'), '1.', editor.isActive('orderedList'), () =>
        act().toggleOrderedList().run(),
      )}
      {toggle(say('Bulleted list'), '•', editor.isActive('bulletList'), () => act().toggleBulletList().run())}
      <select
        aria-label={say('Alignment')}
        value={String(block.textAlign ?? '')}
        onChange={({ target: { value } }) =>
          value ? act().setTextAlign(value).run() : act().unsetTextAlign().run()
        }
      >
        <option value="">{say('Aligned with the text')}</option>
        <option value="left">{say('Left')}</option>
        <option value="center">{say('Center')}</option>
        <option value="right">{say('Right')}</option>
        <option value="justify">{say('Justified')}</option>
      </select>
      {toggle(say('Right to left'), 'RTL', isRightToLeft, () => {
        const dir = isRightToLeft ? null : 'rtl';
        act().updateAttributes('paragraph', { dir }).updateAttributes('heading', { dir }).run();
      })}
      <LinkButton editor={editor} />
      {toggle(say('Clear formatting'), <Icon name="close" size={14} />, false, () =>
        act().unsetAllMarks().clearNodes().unsetTextAlign().run(),
      )}
    </div>
  );
}

const asAddress = (typed: string) =>
  /^([a-z][a-z\d+.-]*:|[/#{])/i.test(typed.trim()) ? typed.trim() : `https://${typed.trim()}`;

function LinkButton({ editor }: { editor: Editor }) {
  const { say } = useI18n();
  const [typed, setTyped] = useState('');
  const isOn = editor.isActive('link');
  return (
    <Popover
      className="ghost tiny-btn"
      aria-label={say('Link')}
      data-tip={say('Link')}
      aria-pressed={isOn}
      onClick={() => setTyped(String(editor.getAttributes('link').href ?? ''))}
      face={<Icon name="link" size={14} />}
    >
      {(close) => {
        function apply(href: string) {
          close();
          const chain = editor.chain().focus().extendMarkRange('link');
          if (!href.trim()) return chain.unsetLink().run();
          const hasText = isOn || !editor.state.selection.empty;
          const address = asAddress(href);
          return hasText
            ? chain.setLink({ href: address }).run()
            : chain
                .insertContent({
                  type: 'text',
                  text: address,
                  marks: [{ type: 'link', attrs: { href: address } }],
                })
                .run();
        }
        return (
          <form
            className="ns-stack"
            onSubmit={(event) => {
              event.preventDefault();
              event.stopPropagation();
              apply(typed);
            }}
          >
            <Field label={say('Web address')}>
              <TextInput
                data-passing=""
                autoFocus
                dir="ltr"
                placeholder="https://…"
                value={typed}
                onChange={setTyped}
              />
            </Field>
            <div className="ns-row ns-end">
              {isOn && (
                <button type="button" className="ghost" onClick={() => apply('')}>
                  {say('Remove link')}
                </button>
              )}
              <button type="submit" className="primary">
                {say('Apply')}
              </button>
            </div>
          </form>
        );
      }}
    </Popover>
  );
}
