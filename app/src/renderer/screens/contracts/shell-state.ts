// What the screen shows, and what was chosen there.
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import type { Editor } from './editor/state.ts';
import { EMPTY_FILTERS, type Filters } from './list/query.ts';
import type { Contract, Template, Workspace } from './records.ts';

export type Tab =
  | 'contracts'
  | 'templates'
  | 'lifecycle'
  | 'work_queue'
  | 'process_report'
  | 'contacts'
  | 'clauses'
  | 'option_lists'
  | 'team'
  | 'integrations'
  | 'settings';

const LAYOUT = 'qve2_contracts_view';

/** For the next time too. */
export const keepLayout = (view: 'table' | 'cards') => storeChoice(LAYOUT, view);

export type ShellState = ReturnType<typeof startState>;

export function startState() {
  return {
    /** Nothing until the platform has said it. */
    enabled: undefined as boolean | undefined,
    workspaces: [] as Workspace[],
    businesses: [] as { id: string; name: string }[],
    wid: '',
    tab: 'contracts' as Tab,
    screen: 'list' as 'list' | 'detail' | 'editor',

    status: '',
    archived: false,
    search: '',
    filters: EMPTY_FILTERS as Filters,
    items: [] as Contract[],
    stats: {} as Record<string, number>,
    more: false,
    loading: true,
    listError: undefined as unknown,
    view: storedChoice(LAYOUT) === 'cards' ? 'cards' : 'table',
    /** One of them is on, and its choice by id. */
    selecting: '' as '' | 'bulk' | 'evidence',
    chosen: new Set<string>(),

    templates: [] as Template[],
    templateArchived: false,
    templateSearch: '',

    detail: undefined as Contract | undefined,
    /** By contract and recipient: all contracts of one template have the same recipients. Never stored. */
    shareLinks: new Map<string, string>(),
    sendConfirm: false,
    /** The sections that the owner has opened or closed, by what they are of. */
    folds: new Map<string, boolean>(),
    /** The file that is shown of a contract, and how many of its pages. */
    viewed: new Map<string, { chosen: string; pages: number }>(),
    editor: undefined as Editor | undefined,
    /** The line under the head; it stays until it is closed or another takes its place. */
    notice: '',
  };
}
