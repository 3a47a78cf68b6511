// The form for the selected field. It is redrawn for another field, but not while the owner is typing in it.
import { answerOf, isData } from '../../../../shared/contract-fields.ts';
import { append, button, field as labelled, h, livePart, select, textarea } from '../../kits/making/index.ts';
import { problem } from '../errors.ts';
import { check, dateInput, muted, numberInput, section, textInput } from '../parts.ts';
import type { Condition, Field } from '../records.ts';
import { choicesOf, FIELD_TYPES, VALIDATIONS } from '../code-names.ts';
import { t } from '../words.ts';
import type { Editing } from './editing.ts';
import {
  conditionSources,
  FORMATS,
  linkSources,
  rulesOf,
  setRule,
  withType,
  type RuleRow,
} from './field-rules.ts';
import { duplicateField, fillers, removeField } from './state.ts';
import { pageOf, fieldStepper } from './field-stepper.ts';

const METHODS = { both: 'Draw or type name', drawn: 'Drawn signature only', typed: 'Typed name only' };
const MOVING = 'Drag to move. Drag the corner to resize. Arrow keys move; Shift+arrow resizes.';

const isTicked = (field?: Field) => answerOf(field?.type ?? '') === 'tick';

export function inspector(editing: Editing, selectField: (id: string) => void) {
  const { shell, editor, edited, version } = editing;
  const { spec } = editor;
  const selected = () => spec.fields.find(({ id }) => id === editor.selected);

  const way = fieldStepper(editing, selectField);
  const form = livePart(
    'ns-stack',
    () => [editor.selected, version(), !!selected()],
    () => {
      const field = selected();
      if (!field) return [h('h3', t('Field properties')), muted(t('Select field'))];
      return [
        h('h3', t('Field properties')),
        field.review_status === 'pending' &&
          button(t('Accept field'), () => change(field, { review_status: 'accepted' }), { kind: 'primary' }),
        basics(field),
        muted(t(MOVING)),
        answerOf(field.type) === 'choice' && choices(field),
        advanced(field),
        h(
          '.ns-row',
          button(t('Duplicate field'), () => duplicate(field), { kind: 'plain', icon: 'copy', small: true }),
          button(t('Delete field'), () => remove(field), { kind: 'danger', small: true }),
        ),
      ];
    },
  );

  const node = h('.ns-card.ns-stack.ct-inspector', way.node, form.node);
  return {
    node,
    update() {
      node.dataset.record = editor.selected;
      way.update();
      form.update();
    },
  };

  /** Changes a field. Undefined properties are removed. Set `isQuiet` while the owner types: the form isn't redrawn. */
  function change(field: Field, changes: Partial<Field>, isQuiet = false) {
    for (const [key, value] of Object.entries(changes) as [keyof Field, never][])
      if (value === undefined) delete field[key];
      else field[key] = value;
    edited(!isQuiet);
  }

  function choice(
    label: string,
    options: { value: string; label: string }[],
    value: string,
    onChange: (value: string) => void,
    hint?: string,
  ) {
    const box = select(options, value);
    box.onchange = () => onChange(box.value);
    return labelled(t(label), box, hint && t(hint));
  }

  function basics(field: Field) {
    const { type, recipient_id, label, required, include_in_email } = field;
    const people = fillers(spec).map(({ id, name, slot_label }, at) => ({
      value: id,
      label: slot_label || name || `${t('Recipient')} ${at + 1}`,
    }));
    const isPlain = !['signature', 'file'].includes(answerOf(type) ?? '');
    return [
      choice('Selected field type', choicesOf(FIELD_TYPES), type, (next) =>
        change(field, withType(field, next)),
      ),
      choice(
        'Field recipient',
        [{ value: '', label: t('Choose recipient') }, ...people],
        recipient_id,
        (next) => change(field, { recipient_id: next, condition: undefined }),
      ),
      labelled(
        t('Label'),
        textInput(label, (next) => change(field, { label: next }, true), { maxLength: 200 }),
      ),
      check(required, t('Required'), (next) => change(field, { required: next }, true)),
      isPlain &&
        check(include_in_email === true, t('Show in the completion email'), (next) =>
          change(field, { include_in_email: next }, true),
        ),
    ];
  }

  function choices(field: Field) {
    const library = select([{ value: '', label: t('Option library') }], '', {
      ariaLabel: t('Option library'),
    });
    void shell.api
      .optionLists(editor.wid, false)
      .then((lists) => {
        for (const { id, title } of lists) library.append(h('option', { value: id }, title));
        library.onchange = () => {
          const list = lists.find(({ id }) => id === library.value);
          if (!list) return;
          const { id, revision, options } = list;
          change(field, { options: [...options], option_list_source: { id, revision } });
        };
      })
      .catch(() => {}); // the options can still be typed
    const box = textarea({ rows: 4, value: (field.options ?? []).join('\n') });
    box.oninput = () =>
      change(field, { options: box.value.split('\n'), option_list_source: undefined }, true);
    const hint =
      field.type === 'radio' &&
      t('Options appear from top to bottom inside the field. Only one option can be selected.');
    return [library, labelled(t('One option per line'), box, hint || undefined)];
  }

  function advanced(field: Field) {
    const { type, signature_method = 'both', validation = 'auto', linked_to = '' } = field;
    const sources = linkSources(spec, field);
    const linked = sources.map((one) => ({ value: one.id, label: `${one.label} · ${pageOf(one)}` }));
    const isIdentity = validation === 'identity' || validation === 'israeli_id';
    // the settings are filled in only when this section opens, since they list all other fields
    return section(
      t('Advanced settings'),
      (body) =>
        append(
          body,
          answerOf(type) === 'signature' &&
            choice('Signature method for this field', choicesOf(METHODS), signature_method, (next) =>
              change(field, { signature_method: next }, true),
            ),
          section(t('Guidance and input rules'), (body) =>
            append(
              body,
              rulesOf(type).map((row) => ruleInput(field, row)),
            ),
          ),
          isData(type) &&
            choice(
              "Reuse this recipient's answer",
              [{ value: '', label: t('Independent field') }, ...linked],
              linked_to,
              (next) => change(field, { linked_to: next || undefined }),
              'The source answer fills this field automatically. Signatures and attachments cannot be linked.',
            ),
          answerOf(type) === 'text' &&
            choice(
              "Validate the signer's answer",
              choicesOf(VALIDATIONS),
              validation,
              (next) => change(field, { validation: next }),
              isIdentity
                ? 'General identity numbers have no country-specific check. Israeli ID validation must be selected explicitly.'
                : undefined,
            ),
          precise(field),
          condition(field),
        ),
      { open: editor.advancedOpen, onToggle: (isOpen) => (editor.advancedOpen = isOpen) },
    );
  }

  function ruleInput(field: Field, { rule, label, kind, least = 0, most }: RuleRow) {
    const value = field.input_policy?.[rule];
    const text = value === undefined ? '' : String(value);
    const keep = (next: string | number | string[]) => {
      setRule(field, rule, next);
      edited(false);
    };
    if (kind === 'formats')
      return h(
        'fieldset.ct-formats',
        h('legend', t(label)),
        Object.entries(FORMATS).map(([type, word]) => {
          const present = () => (field.input_policy?.formats as string[] | undefined) ?? Object.keys(FORMATS);
          return check(present().includes(type), word, (on) =>
            keep(on ? [...new Set([...present(), type])] : present().filter((one) => one !== type)),
          );
        }),
      );
    if (kind === 'date') return labelled(t(label), dateInput(text, keep));
    if (kind === 'lines') {
      const box = textarea({ rows: 2, maxLength: most, value: text });
      box.oninput = () => keep(box.value);
      return labelled(t(label), box);
    }
    const isNumber = kind === 'number';
    const more = isNumber
      ? { type: 'number', min: least, max: most, dir: 'ltr' }
      : { maxLength: most, ...(kind === 'decimal' && { inputMode: 'decimal', dir: 'ltr' }) };
    const placeholder = rule === 'order' ? t('Document order') : undefined;
    return labelled(
      t(label),
      textInput(text, (next) => keep(isNumber && next ? Number(next) : next), { ...more, placeholder }),
    );
  }

  function precise(field: Field) {
    const percent = (key: 'x' | 'y' | 'width' | 'height', label: string) => {
      const least = key === 'x' || key === 'y' ? 0 : 1;
      const shown = Math.round(field[key] * 1000) / 10;
      const box = numberInput(shown, least, 100, () => {}, { step: 0.5 });
      box.onchange = () => change(field, { [key]: Math.max(0, Math.min(Number(box.value) / 100, 1)) });
      return labelled(t(label), box);
    };
    return section(t('Precise position and size'), (body) =>
      append(
        body,
        h(
          '.ct-fields',
          percent('x', 'Left'),
          percent('y', 'Top'),
          percent('width', 'Width'),
          percent('height', 'Height'),
        ),
      ),
    );
  }

  function condition(field: Field) {
    const present = field.condition;
    const sources = conditionSources(spec, field);
    const source = spec.fields.find(({ id }) => id === present?.field_id);
    const setEquals = (equals: Condition['equals']) =>
      present && change(field, { condition: { ...present, equals } }, true);
    const equals = () => {
      if (!present) return null;
      const value = String(present.equals);
      const offered = isTicked(source)
        ? [
            { value: 'true', label: t('Ticked') },
            { value: 'false', label: t('Not ticked') },
          ]
        : source && answerOf(source.type) === 'choice'
          ? [
              { value: '', label: t('Choose') },
              ...(source.options ?? []).map((one) => ({ value: one, label: one })),
            ]
          : undefined;
      if (!offered) return labelled(t('Equals'), textInput(value, setEquals));
      return choice('Equals', offered, value, (next) => setEquals(isTicked(source) ? next === 'true' : next));
    };
    return [
      choice(
        'Show only when',
        [{ value: '', label: t('Always') }, ...sources.map(({ id, label }) => ({ value: id, label }))],
        present?.field_id ?? '',
        (field_id) => {
          const isBox = isTicked(sources.find(({ id }) => id === field_id));
          change(field, { condition: field_id ? { field_id, equals: isBox ? true : '' } : undefined });
        },
      ),
      equals(),
    ];
  }

  function duplicate(field: Field) {
    duplicateField(editor, field);
    edited();
  }

  function remove(field: Field) {
    const code = removeField(editor, field);
    if (code) shell.fail(problem(code));
    else edited();
  }
}
