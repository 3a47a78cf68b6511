// The state of the contracts screen: what it shows, and what the owner has chosen there.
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

export const keepLayout = (view: 'table' | 'cards') => storeChoice(LAYOUT, view);

export type ShellState = ReturnType<typeof startState>;

export function startState() {
  return {
    /** Whether the account may use contracts; undefined until the platform has answered. */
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
    /** The purpose for which the owner is selecting contracts. `chosen` has the ids of the selected ones. */
    selecting: '' as '' | 'bulk' | 'evidence',
    chosen: new Set<string>(),

    templates: [] as Template[],
    templateArchived: false,
    templateSearch: '',

    detail: undefined as Contract | undefined,
    /** Signing links, by contract and recipient: contracts made from one template share recipient ids. Never stored. */
    shareLinks: new Map<string, string>(),
    sendConfirm: false,
    /** True for sections that the owner opened, false for closed ones. Keys begin with a contract or template id. */
    folds: new Map<string, boolean>(),
    /** The shown file of each contract, and how many of its pages are shown. */
    viewed: new Map<string, { chosen: string; pages: number }>(),
    editor: undefined as Editor | undefined,
    /** The message below the head. It stays until the owner closes it or another message replaces it. */
    notice: '',
  };
}
