// Puts a card's question into one ordinary sentence: who wants what done on this computer.
import type { ShownKind } from '../../shared/action-kinds.ts';
import { languageOf } from '../../shared/languages.ts';
import type { ApprovalView } from '../../shared/records/approval.ts';
import { inOwnDirection } from '../words/isolate.ts';
import { isWordKey, lookupLanguage, t, tf, type WordKey } from '../words/lookup.ts';
import { programName } from '../words/program-names.ts';

type Asking = Pick<ApprovalView, 'kind' | 'agent_name' | 'run' | 'session_mode' | 'minutes'>;

const longestPurpose = 140;

/** The whole question of any card in one sentence. */
export function sentence(view: Asking): string {
  return runSentence(view) || `${agentName(view)} ${wish(view)}`;
}

/** What follows the agent's name, such as "wants to read a file". */
export function wish({ kind, session_mode, minutes }: Asking): string {
  if (kind !== 'control_session') return tf('perm_wants', { what: kindPhrase(kind) });
  const key = session_mode === 'computer' ? 'perm_wants_computer' : 'perm_wants_browser';
  return tf(key, { minutes: minutes || 5 });
}

/** The whole sentence for a run of another AI program; empty for any other request. */
export function runSentence(view: Asking): string {
  const { run } = view;
  if (view.kind !== 'agent_run' || !run) return '';
  const access = run.access === 'read' || run.access === 'full' ? run.access : 'edit';
  const purpose = purposeOf(run.purpose);
  return [
    tf(`perm_run_${access}`, {
      agent: inOwnDirection(agentName(view)),
      program: inOwnDirection(programName(run.program, run.program_name)),
      folder: inOwnDirection(run.folder_name || run.folder),
    }),
    run.more_folders > 0 ? tf('perm_run_more_folders', { n: run.more_folders }) : '',
    purpose && tf('perm_run_purpose', { purpose: inOwnDirection(purpose) }),
    languageOf(lookupLanguage())?.stop ?? '.',
  ].join('');
}

export function agentName({ agent_name }: Pick<ApprovalView, 'agent_name'>): string {
  return agent_name.trim() || t('perm_an_agent');
}

/** The type makes sure that each kind of action has its words. */
const kindWords = (kind: ShownKind): WordKey => `perm_kind_${kind}`;

/** The words for a kind of action, such as "read a file". A kind that this version doesn't know is shown as it is. */
export function kindPhrase(kind: string): string {
  return wordIfAny(kindWords(kind as ShownKind)) || kind;
}

/** What a rule covers: the kind of action and its pattern. The pattern of a control session is part of the words. */
export function ruledPhrase(kind: string, pattern = ''): { words(): string; code: string } {
  if (kind !== 'control_session') return { words: () => kindPhrase(kind), code: pattern };
  return { words: () => (pattern === 'browser' ? t('perm_kind_browser') : kindPhrase(kind)), code: '' };
}

/** The agent's reason, without an opening "to" or a full stop: the sentence adds the "to" and the full stop. */
function purposeOf(text: string): string {
  return text
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^(?:כדי|על מנת|in order to|so that|to) /i, '')
    .replace(/[.。!]+$/, '')
    .slice(0, longestPurpose);
}

/** The text for a key that comes from outside data; empty if there is no such text. */
function wordIfAny(key: string): string {
  return isWordKey(key) ? t(key) : '';
}
