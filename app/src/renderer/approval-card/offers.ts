// The answers beyond "Allow once" and "Deny". Each label says all that the answer covers.
import type { ApprovalView, OwnerAnswer } from '../../shared/records/approval.ts';
import type { RememberOption } from '../../shared/records/permission.ts';
import { shortened } from '../../shared/cut.ts';
import { t, tf } from '../words/lookup.ts';
import { kindPhrase, ruledPhrase } from './wording.ts';

export interface OfferLabel {
  /** The label's text, with `codePlace` where `code` is inserted. */
  words(): string;
  /** A folder or pattern, shown in the code font. */
  code?: string;
}

export interface Offer extends OfferLabel {
  answer: OwnerAnswer;
}

/** Placeholder for the code in the words. Splitting them at the code itself could fail, as an agent wrote it. */
export const codePlace = '\ufffc';

export function offersOf(view: ApprovalView, labelOf = rememberLabel): Offer[] {
  const offers = view.remember.map((option): Offer => ({
    ...labelOf(option),
    answer: { choice: 'allow', remember: option.id },
  }));
  for (const hours of view.allow_bypass ? [1, 8] : []) {
    offers.push({
      words: () => (hours === 1 ? t('perm_bypass_hour') : tf('perm_bypass_hours', { hours })),
      answer: { choice: 'allow', bypass_hours: hours },
    });
  }
  if (view.protected_run) {
    offers.push({ words: () => t('perm_run_unprotected'), answer: { choice: 'allow', unprotected: true } });
  }
  offers.push({ ...neverLabel(view), answer: { choice: 'deny', remember: 'deny_rule' } });
  return offers;
}

export function rememberLabel(option: RememberOption): OfferLabel {
  if (option.type === 'folder') {
    const key = `perm_remember_folder_${option.access}` as const;
    return { words: () => tf(key, { folder: codePlace }), code: option.folder };
  }
  const { kind, pattern, whole } = option.rule;
  switch (kind) {
    case 'run_command':
      return whole
        ? // a long command is shown whole on the card itself
          { words: () => tf('perm_remember_command', { pattern: codePlace }), code: shortened(pattern, 200) }
        : {
            words: () => tf('perm_remember_beginning', { pattern: codePlace }),
            code: pattern.replace(/\*$/, ''),
          };
    case 'agent_run':
    case 'mcp_call':
      return { words: () => tf('perm_remember_command', { pattern: codePlace }), code: pattern };
    case 'open_url':
      return { words: () => tf('perm_remember_site', { pattern: codePlace }), code: pattern };
    case 'view_page':
      return { words: () => t('perm_remember_local_pages') };
    case 'control_session':
      return { words: () => t('perm_remember_browser_sessions') };
    default:
      return { words: () => tf('perm_remember_kind', { kind: kindPhrase(kind) }) };
  }
}

/** The label of "Never allow". It names the pattern that is refused; without one, the whole kind is. */
function neverLabel({ kind, deny_kind = kind, deny_pattern }: ApprovalView): OfferLabel {
  const ruled = ruledPhrase(deny_kind, deny_pattern);
  const words = () => tf('perm_deny_always', { kind: ruled.words() });
  return ruled.code ? { words: () => `${words()}: ${codePlace}`, code: ruled.code } : { words };
}
