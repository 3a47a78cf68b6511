import { asList, asNumber, asRecord, asText } from '../../../screens/host/index.ts';
import { searchable } from '../../../words/searchable.ts';
import { readFlow, type VoiceFlowDocument } from '../records.ts';

export interface VoiceAgentTemplate {
  id: string;
  version: number;
  /** `saved` are the owner's own. */
  source: 'builtin' | 'saved';
  status: 'active' | 'archived';
  category: string;
  name: string;
  description: string;
  /** In which the agent speaks. */
  language: string;
  steps: number;
  /** Only of one that was asked for alone. */
  document?: VoiceFlowDocument;
}

export function readTemplate(value: unknown): VoiceAgentTemplate {
  const template = asRecord(value);
  const text = (key: string) => asText(template[key]);
  return {
    id: text('id'),
    version: asNumber(template.version),
    source: template.source === 'saved' ? 'saved' : 'builtin',
    status: template.status === 'archived' ? 'archived' : 'active',
    category: text('category'),
    name: text('name'),
    description: text('description'),
    language: text('language'),
    steps: asNumber(template.steps),
    ...(template.document ? { document: readFlow(template.document) } : {}),
  };
}

export const readTemplates = (answer: unknown) => asList(asRecord(answer).templates).map(readTemplate);

export type TemplateView = 'builtin' | 'saved' | 'archived';

/** The archive shows whatever it holds. */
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

/** The list after one was archived or restored: it stays only where it now belongs. */
export function withChanged(
  templates: VoiceAgentTemplate[],
  changed: VoiceAgentTemplate,
  view: TemplateView,
): VoiceAgentTemplate[] {
  const others = templates.filter(({ id }) => id !== changed.id);
  return (changed.status === 'archived') === (view === 'archived') ? [changed, ...others] : others;
}

/** "Hebrew". The code itself for one that nobody knows. */
export function languageName(code: string, lang: string): string {
  try {
    return new Intl.DisplayNames([lang], { type: 'language' }).of(code) ?? code;
  } catch {
    return code;
  }
}
