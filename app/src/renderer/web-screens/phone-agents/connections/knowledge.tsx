import { formatCount } from '../../kit/times.ts';
import { useI18n } from '../../runtime/index.ts';
import type { BusinessConnectionsProps } from '../panel-props.ts';
import { PanelSection } from '../panel-section.tsx';
import { LongText } from '../settings/text-fields.tsx';
import { fitsKnowledge, MOST_KNOWLEDGE, withExcerpt } from './integrations.ts';
import { LinkField } from '../testing/link-field.tsx';
import type { Named } from './records.ts';
import type { Connections } from './requests.ts';

/** What the owner has chosen in the notebooks but not yet added. */
export interface Source {
  notebook: string;
  /** The documents of the notebook; undefined while they are loading. */
  documents?: Named[];
  excerpt?: { id: string; text: string; truncated: boolean };
}

export const noSource: Source = { notebook: '' };

interface KnowledgeProps extends Pick<BusinessConnectionsProps, 'doc' | 'setDoc' | 'task'> {
  api: Connections;
  notebooks: Named[];
  source: Source;
  onSource(source: Source): void;
  onEdit(source: Source): void;
}

/** Copies a part of the business's notebooks into what callers may hear. */
export function Knowledge({ api, notebooks, source, onSource, onEdit, doc, setDoc, task }: KnowledgeProps) {
  const { say, lang } = useI18n();
  const { notebook, documents, excerpt } = source;
  const { knowledge } = doc;

  const chooseNotebook = (id: string) =>
    task(async () => {
      onSource({ notebook: id });
      if (!id) return;
      let found: Named[] = [];
      try {
        found = await api.documents(id);
      } finally {
        onSource({ notebook: id, documents: found });
      }
    });
  const chooseDocument = (id: string) =>
    task(async () => {
      onSource({ notebook, documents });
      if (id) onSource({ notebook, documents, excerpt: await api.excerpt(notebook, id) });
    });
  function add(text: string) {
    setDoc((now) => ({ ...now, knowledge: withExcerpt(now.knowledge, text) }));
    onSource({ notebook, documents });
  }

  return (
    <PanelSection
      title={say('Knowledge from your Brain')}
      text={say(
        'Choose an excerpt that customers may hear. A copy is saved in the draft; source edits do not change active calls.',
      )}
    >
      <div className="web-grid">
        <LinkField
          label={say('Personal notebook')}
          value={notebook}
          options={notebooks}
          placeholder={say('Choose a notebook')}
          onChange={chooseNotebook}
        />
        {!!documents?.length && (
          <LinkField
            label={say('Ready document')}
            value={excerpt?.id}
            options={documents}
            placeholder={say('Preview a document')}
            onChange={chooseDocument}
          />
        )}
      </div>
      {notebook && documents?.length === 0 && (
        <p className="ns-faint">{say('No ready documents with available text here.')}</p>
      )}
      {excerpt && (
        <>
          <LongText
            label={say('Review and edit before adding to public knowledge')}
            rows={7}
            maxLength={MOST_KNOWLEDGE}
            value={excerpt.text}
            onChange={(text) => onEdit({ ...source, excerpt: { ...excerpt, text } })}
          />
          {excerpt.truncated && (
            <p className="ns-faint">{say('Long source: only the first 16,000 characters are shown.')}</p>
          )}
          <button
            type="button"
            disabled={!fitsKnowledge(knowledge, excerpt.text)}
            onClick={() => add(excerpt.text)}
          >
            {say('Add excerpt to draft')}
          </button>
        </>
      )}
      <p className="ns-faint">
        {say('Remaining knowledge space: {0}', [formatCount(MOST_KNOWLEDGE - knowledge.length, lang)])}
      </p>
    </PanelSection>
  );
}
