import { asList, asText } from '../../../screens/host/index.ts';
import { Field, ParsedText, TextInput } from '../../kit/index.ts';
import { ApprovedTemplatePicker } from '../../messages/approved-template-picker.tsx';
import type { MessageForm } from '../../messages/message-form.ts';
import type { MessageTemplate } from '../../messages/templates.ts';
import { joined } from '../../../words/figures.ts';
import { useJourneyWords } from '../words.ts';
import type { Data } from '../model/graph.ts';
import { Select } from './fields.tsx';

interface Props {
  data: Data;
  patch(patch: Data): void;
}

/** Reads a list in JSON; undefined for any other text, so that the field then changes nothing. */
const parseList = (text: string): unknown[] | undefined => {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
};

const JsonList = ({
  name,
  label,
  value,
  onChange,
}: {
  name: string;
  label: string;
  value: unknown;
  onChange(list: unknown[]): void;
}) => (
  <Field label={label}>
    <ParsedText
      name={name}
      className="ns-code"
      rows={5}
      value={asList(value)}
      format={(list) => JSON.stringify(list, null, 2)}
      parse={parseList}
      onChange={onChange}
    />
  </Field>
);

/** The fields for a WhatsApp template. `simple` only offers a choice of approved ones. */
export function TemplateFields({
  data,
  patch,
  templates,
  simple,
}: Props & { templates: MessageTemplate[]; simple: boolean }) {
  const tx = useJourneyWords();
  if (simple)
    return (
      <ApprovedTemplatePicker
        value={data as MessageForm}
        onChange={(next) => patch(next as Data)}
        templates={templates}
      />
    );

  const text = (key: string) => asText(data[key]);
  const entries = templates.flatMap((one) => {
    const name = one.name || one.template_name;
    return name
      ? [
          {
            id: one.id || name,
            name,
            language: one.language || 'he',
            status: one.status ? tx(`workflow.status.${one.status}`) : one.quality_score,
          },
        ]
      : [];
  });
  const chosen = entries.find(
    ({ id, name, language }) =>
      id === text('template_id') ||
      (name === text('template_name') && language === text('template_language')),
  );
  const plain = (key: string, label: string, shown = text(key)) => (
    <Field label={label}>
      <TextInput dir="ltr" className="web-ltr" value={shown} onChange={(value) => patch({ [key]: value })} />
    </Field>
  );
  return (
    <>
      <Select
        label={tx('workflow.templateLibrary')}
        value={chosen?.id ?? ''}
        options={[
          ['', tx('workflow.templateManual')],
          ...entries.map(
            ({ id, ...one }) =>
              [id, [one.name, one.language, one.status].filter(Boolean).join(' / ')] as const,
          ),
        ]}
        onChange={(id) => {
          const entry = entries.find((one) => one.id === id);
          if (!entry) return patch({ template_id: '' });
          patch({ template_name: entry.name, template_language: entry.language, template_id: entry.id });
        }}
      />
      <p className="ns-faint">{joined(tx('workflow.templatesLoaded', { count: entries.length }))}</p>
      {plain('template_name', tx('field.templateName'))}
      {plain('template_language', tx('field.language'), text('template_language') || 'he')}
      <Field label={tx('workflow.templateParams')}>
        <output>{asList(data.template_params).length}</output>
      </Field>
      {plain('header_media_url', tx('field.headerMediaUrl'))}
      <JsonList
        name="template_params"
        label={tx('workflow.templateParamsJson')}
        value={data.template_params}
        onChange={(template_params) => patch({ template_params })}
      />
    </>
  );
}

export function MessageFields({ data, patch }: Props) {
  const tx = useJourneyWords();
  const text = (key: string) => asText(data[key]);
  const media = ['image', 'video', 'document'].map((kind) => [kind, tx(`workflow.media.${kind}`)] as const);
  return (
    <>
      <Field label={tx('workflow.messageBody')}>
        <textarea
          dir="auto"
          rows={5}
          value={text('body')}
          onChange={({ target }) => patch({ body: target.value })}
        />
      </Field>
      <Select
        label={tx('workflow.mediaType')}
        value={text('media_type') || 'image'}
        options={[...media, ['audio', tx('workflow.media.audio')]]}
        onChange={(media_type) => patch({ media_type })}
      />
      <Select
        label={tx('workflow.messageType')}
        value={text('message_type') || 'text'}
        options={[['text', tx('workflow.messageText')], ...media]}
        onChange={(message_type) => patch({ message_type })}
      />
      <Field label={tx('workflow.mediaUrl')}>
        <TextInput
          dir="ltr"
          className="web-ltr"
          value={text('media_url')}
          onChange={(media_url) => patch({ media_url })}
        />
      </Field>
      <JsonList
        name="buttons"
        label={tx('workflow.buttonsJson')}
        value={data.buttons}
        onChange={(buttons) => patch({ buttons })}
      />
    </>
  );
}
