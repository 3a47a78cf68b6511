// The tabs of a notebook, in their order. To add a tab, add a row.
import type { Brain } from '../brain.ts';
import { queryLogList } from '../governance/query-logs.ts';
import { readerList } from '../governance/readers.ts';
import { chatPanel } from '../questions/chat.ts';
import { historyPanel } from '../questions/history.ts';
import { notesPanel } from '../questions/notes.ts';
import { sourceMap } from '../questions/source-map.ts';
import { t } from '../words.ts';
import type { OpenNotebook } from './open-notebook.ts';
import { overviewPanel } from './overview.ts';
import { sourcesPanel } from './sources.ts';
import type { TabParts, TabView } from './tab-view.ts';

interface TabRow {
  id: string;
  name(): string;
  label(book: OpenNotebook): string;
  isOffered?(brain: Brain): boolean;
  make(parts: TabParts): TabView;
}

const counted = (name: string, count: number) => (count ? `${name} ${count}` : name);

const row = (id: string, name: () => string, make: TabRow['make'], more: Partial<TabRow> = {}): TabRow => ({
  id,
  name,
  label: name,
  make,
  ...more,
});

export const notebookTabs: TabRow[] = [
  row('overview', () => t('nb_overview'), overviewPanel),
  row('sources', () => t('nb_sources'), sourcesPanel, {
    label: ({ data }) => counted(t('nb_sources'), data.sources.length),
  }),
  row('chat', () => t('nb_chat'), chatPanel),
  row('history', () => t('conversations'), historyPanel),
  row('notes', () => t('nb_notes'), notesPanel, {
    label: ({ data }) => counted(t('nb_notes'), data.notes.length),
  }),
  row('graph', () => t('nb_graph'), sourceMap),
  row('permissions', () => t('nb_permissions'), readerList),
  row('logs', () => t('nb_logs'), queryLogList, { isOffered: ({ administrator }) => administrator.is }),
];
