// A card's question as one ordinary sentence: who wants what done on this computer.
import type { ShownKind } from '../../shared/action-kinds.ts';
import { languageOf } from '../../shared/languages.ts';
import type { ApprovalView } from '../../shared/records/approval.ts';
import { isolated } from '../words/isolated.ts';
import { isWordKey, lookupLanguage, t, tf, type WordKey } from '../words/lookup.ts';
import { programName } from '../words/program-names.ts';

type Asking = Pick<ApprovalView, 'kind' | 'agent_name' | 'run' | 'session_mode' | 'minutes'>;

const longestPurpose = 140;

/** The one line for any card. */
export function sentence(view: Asking): string {
  return runSentence(view) || `${agentName(view)} ${wish(view)}`;
}

/** What follows the agent's name: "wants to read a file". */
export function wish({ kind, session_mode, minutes }: Asking): string {
  if (kind !== 'control_session') return tf('perm_wants', { what: kindPhrase(kind) });
  const key = session_mode === 'computer' ? 'perm_wants_computer' : 'perm_wants_browser';
  return tf(key, { minutes: minutes || 5 });
}

/** The whole sentence about another AI program's work; empty for any other card. */
export function runSentence(view: Asking): string {
  const { run } = view;
  if (view.kind !== 'agent_run' || !run) return '';
  const access = run.access === 'read' || run.access === 'full' ? run.access : 'edit';
  const purpose = purposeOf(run.purpose);
  return [
    tf(`perm_run_${access}`, {
      agent: isolated(agentName(view)),
      program: isolated(programName(run.program, run.program_name)),
      folder: isolated(run.folder_name || run.folder),
    }),
    run.more_folders > 0 ? tf('perm_run_more_folders', { n: run.more_folders }) : '',
    purpose && tf('perm_run_purpose', { purpose: isolated(purpose) }),
    languageOf(lookupLanguage())?.stop ?? '.',
  ].join('');
}

export function agentName({ agent_name }: Pick<ApprovalView, 'agent_name'>): string {
  return agent_name.trim() || t('perm_an_agent');
}

/** Every kind of action has its words: without them this doesn't compile. */
const kindWords = (kind: ShownKind): WordKey => `perm_kind_${kind}`;

/** "read a file". A kind of another version shows as it is. */
export function kindPhrase(kind: string): string {
  return wordIfAny(kindWords(kind as ShownKind)) || kind;
}

/** What a rule speaks of. For sessions its pattern is no text to show, but tells which of them are meant. */
export function ruledPhrase(kind: string, pattern = ''): { words(): string; code: string } {
  if (kind !== 'control_session') return { words: () => kindPhrase(kind), code: pattern };
  return { words: () => (pattern === 'browser' ? t('perm_kind_browser') : kindPhrase(kind)), code: '' };
}

/** The agent's reason, made ready to follow the sentence's own "to". */
function purposeOf(text: string): string {
  return text
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^(?:כדי|על מנת|in order to|so that|to) /i, '')
    .replace(/[.。!]+$/, '')
    .slice(0, longestPurpose);
}

/** For a key that came as data; empty when the tables have no such word. */
export function wordIfAny(key: string): string {
  return isWordKey(key) ? t(key) : '';
}
