import { asList, asNumber, asRecord, texts } from '../../../screens/host/index.ts';
import { searchable } from '../../../words/searchable.ts';
import { readFlow, type VoiceFlowDocument } from '../records.ts';

export interface VoiceAgentTemplate {
  id: string;
  version: number;
  /** The owner's own templates are `saved`. */
  source: 'builtin' | 'saved';
  status: 'active' | 'archived';
  category: string;
  name: string;
  description: string;
  /** The language in which the agent speaks. */
  language: string;
  steps: number;
  /** Missing in lists, since the platform sends the document only with a single template. */
  document?: VoiceFlowDocument;
}

export function readTemplate(value: unknown): VoiceAgentTemplate {
  const template = asRecord(value);
  return {
    ...texts(template, 'id', 'category', 'name', 'description', 'language'),
    version: asNumber(template.version),
    source: template.source === 'saved' ? 'saved' : 'builtin',
    status: template.status === 'archived' ? 'archived' : 'active',
    steps: asNumber(template.steps),
    ...(template.document ? { document: readFlow(template.document) } : {}),
  };
}

export const readTemplates = (answer: unknown) => asList(asRecord(answer).templates).map(readTemplate);

export type TemplateView = 'builtin' | 'saved' | 'archived';

/** The templates that match. The archive shows templates from every source. */
export function filterTemplates(
  templates: VoiceAgentTemplate[],
  { view, category, search }: { view: TemplateView; category: string; search: string },
): VoiceAgentTemplate[] {
  const wanted = searchable(search.trim());
  return templates.filter(
    (one) =>
      (view === 'archived' || one.source === view) &&
      (!category || one.category === category) &&
      searchable(`${one.name} ${one.description}`).includes(wanted),
  );
}

/** The list after a template was archived or restored. The template stays only if it still belongs in this view. */
export function withChanged(
  templates: VoiceAgentTemplate[],
  changed: VoiceAgentTemplate,
  view: TemplateView,
): VoiceAgentTemplate[] {
  const others = templates.filter(({ id }) => id !== changed.id);
  return (changed.status === 'archived') === (view === 'archived') ? [changed, ...others] : others;
}

/** The name of a language, such as "Hebrew". An unknown code is returned as it is. */
export function languageName(code: string, lang: string): string {
  try {
    return new Intl.DisplayNames([lang], { type: 'language' }).of(code) ?? code;
  } catch {
    return code;
  }
}
