import './templates.css';
import { useEffect, useRef, useState } from 'react';
import { route } from '../../../../shared/platform-path.ts';
import {
  ErrorLine,
  formatCount,
  IconButton,
  Options,
  Placeholder,
  TabList,
  TextInput,
  useOneAction,
  UserText,
} from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { templateCategories } from '../categories.ts';
import { phoneErrorText } from '../errors.ts';
import { sentLanguage } from '../records.ts';
import { voiceFlowsRequest } from '../request.ts';
import { TemplateDetail } from './template-detail.tsx';
import {
  filterTemplates,
  languageName,
  readTemplate,
  readTemplates,
  withChanged,
  type TemplateView,
  type VoiceAgentTemplate,
} from './templates.ts';

interface Props {
  /** Whether the page is running an action. */
  busy: boolean;
  /** The business that gets the new agent. */
  businessName: string;
  onCreate(id: string, version: number): unknown;
  onClose(): void;
}

/** The templates from which new agents are made: ready-made ones, and the owner's own. */
export default function TemplateLibrary({ busy: isPageBusy, businessName, onCreate, onClose }: Props) {
  const { say, lang } = useI18n();
  const language = sentLanguage(lang);
  const [view, setView] = useState<TemplateView>('builtin');
  const [search, setSearch] = useState('');
  const [category, setCategory] = useState('');
  const [open, setOpen] = useState<VoiceAgentTemplate>();
  const box = useRef<HTMLElement>(null);
  const { error, setError, run, ...work } = useOneAction((failure) => phoneErrorText(failure, say), box);
  const busy = isPageBusy || work.busy;

  const read = useRead(`templates ${view} ${language}`, async () =>
    readTemplates(
      await voiceFlowsRequest(route`/templates?language=${language}&archived=${String(view === 'archived')}`),
    ),
  );
  const isLoading = read.data === undefined && read.error === undefined;
  // opening a template removes the pressed card, and closing it the pressed button, so the focus has to move along
  const openId = open?.id;
  useEffect(() => {
    if (!openId) return undefined;
    const focus = (what: string) => box.current?.querySelector<HTMLElement>(what)?.focus();
    focus('.voice-template-detail > button');
    return () => focus(`[data-id="${CSS.escape(openId)}"]`);
  }, [openId]);

  const look = ({ id }: VoiceAgentTemplate) =>
    run(async () =>
      setOpen(readTemplate(await voiceFlowsRequest(route`/templates/${id}?language=${language}`))),
    );
  const changeStatus = (template: VoiceAgentTemplate) =>
    run(async () => {
      const body = {
        version: template.version,
        status: template.status === 'active' ? 'archived' : 'active',
      };
      const answer = await voiceFlowsRequest(route`/templates/${template.id}/status`, {
        method: 'PUT',
        body,
      });
      const changed = { ...template, ...readTemplate(answer) };
      read.put(withChanged(read.data ?? [], changed, view));
      setOpen(changed);
    });
  const reload = () => {
    setError('');
    setOpen(undefined);
    return read.reload();
  };

  const categories = templateCategories(say);
  const about = (template: VoiceAgentTemplate) =>
    [
      categories.find(({ id }) => id === template.category)?.label ?? template.category,
      languageName(template.language, lang),
    ].join(' · ');
  const shown = filterTemplates(read.data ?? [], { view, category, search });
  const views: { id: TemplateView; label: string }[] = [
    { id: 'builtin', label: say('Ready to use') },
    { id: 'saved', label: say('My templates') },
    { id: 'archived', label: say('Archive') },
  ];

  return (
    <section ref={box} className="voice-library" aria-label={say('Template library')} aria-busy={busy}>
      <header>
        <div>
          <p className="ns-faint">{say('A good process, ready to reuse')}</p>
          <h2>{say('Template library')}</h2>
          <p className="muted">
            {say('Choose a starting point, tailor it to your business and save your own version.')}
          </p>
        </div>
        <IconButton icon="close" label={say('Close')} disabled={isPageBusy} onClick={onClose} />
      </header>
      {error && <ErrorLine text={error} retryLabel={say('Reload')} onRetry={reload} />}
      {open ? (
        <TemplateDetail
          template={open}
          about={about(open)}
          businessName={businessName}
          busy={busy}
          onBack={() => setOpen(undefined)}
          onCreate={() => onCreate(open.id, open.version)}
          onStatus={() => void changeStatus(open)}
        />
      ) : (
        <>
          <fieldset className="voice-lock" disabled={busy}>
            <TabList
              label={say('Template library')}
              items={views}
              current={view}
              onChange={(next) => {
                setView(next);
                setError('');
              }}
            />
          </fieldset>
          <div className="web-toolbar">
            <TextInput
              className="web-search"
              data-passing=""
              aria-label={say('Search templates')}
              placeholder={say('Search by need or name…')}
              value={search}
              onChange={setSearch}
            />
            <select
              aria-label={say('Category')}
              value={category}
              onChange={({ target }) => setCategory(target.value)}
            >
              <option value="">{say('All categories')}</option>
              <Options of={categories.map(({ id, label }) => [id, label])} />
            </select>
          </div>
          {isLoading && <Placeholder label={say('Loading templates…')} />}
          {read.error !== undefined && !read.data && (
            <ErrorLine text={phoneErrorText(read.error, say)} retryLabel={say('Reload')} onRetry={reload} />
          )}
          {shown.length > 0 && (
            <div className="ns-cards">
              {shown.map((template) => (
                <button
                  key={template.id}
                  data-id={template.id}
                  type="button"
                  className="ns-card voice-template"
                  disabled={busy}
                  onClick={() => look(template)}
                >
                  <span className="ns-faint">{about(template)}</span>
                  <strong>
                    <UserText text={template.name} />
                  </strong>
                  <span className="muted" dir="auto">
                    {template.description}
                  </span>
                  <span className="ns-faint">{say('{0} steps', [formatCount(template.steps, lang)])}</span>
                </button>
              ))}
            </div>
          )}
          {read.data && !shown.length && <p className="empty">{say('No templates in this view.')}</p>}
          <aside className="ns-faint">
            <strong>{say('Create your own template')}</strong>
            <p>
              {say(
                'Build or edit a process in the agent editor, then choose “Save as template” from the ⋯ actions menu. Unpublished edits can be saved too. Your private library is available across your businesses.',
              )}
            </p>
          </aside>
        </>
      )}
    </section>
  );
}
