// The answers beyond "Allow once" and "Deny". Each label says all that the answer covers.
import type { ApprovalView, OwnerAnswer } from '../../shared/records/approval.ts';
import { BYPASS_HOURS, type RememberOption } from '../../shared/records/permission.ts';
import { shortened } from '../../shared/cut.ts';
import { t, tf } from '../words/lookup.ts';
import { kindPhrase, ruledPhrase } from './wording.ts';

interface OfferLabel {
  /** The label's text, with `codePlace` where `code` is inserted. */
  words(): string;
  /** A folder or pattern, shown in the code font. */
  code?: string;
}

export interface Offer extends OfferLabel {
  answer: OwnerAnswer;
}

/**
 * A placeholder for `code` in a label's text. Searching the text for the code itself could find a word of the label.
 */
export const codePlace = '\ufffc';

export function offersOf(view: ApprovalView, labelOf = rememberLabel): Offer[] {
  const offers = view.remember.map((option): Offer => ({
    ...labelOf(option),
    answer: { choice: 'allow', remember: option.id },
  }));
  for (const hours of view.allow_bypass ? Object.values(BYPASS_HOURS) : []) {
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

type RuleOption = Exclude<RememberOption, { type: 'folder' }>;

const patternLabel = ({ pattern }: RuleOption['rule']): OfferLabel => ({
  words: () => tf('perm_remember_command', { pattern: codePlace }),
  code: pattern,
});

const ruleLabels: Record<RuleOption['id'], (rule: RuleOption['rule']) => OfferLabel> = {
  // a long command is shortened in the label, since the card itself shows all of it
  command: (rule) => ({ ...patternLabel(rule), code: shortened(rule.pattern, 200) }),
  beginning: ({ pattern }) => ({
    words: () => tf('perm_remember_beginning', { pattern: codePlace }),
    code: pattern.replace(/\*$/, ''),
  }),
  agent: patternLabel,
  tool: patternLabel,
  server: patternLabel,
  site: ({ pattern }) => ({ words: () => tf('perm_remember_site', { pattern: codePlace }), code: pattern }),
  local_pages: () => ({ words: () => t('perm_remember_local_pages') }),
  browser_sessions: () => ({ words: () => t('perm_remember_browser_sessions') }),
  kind: ({ kind }) => ({ words: () => tf('perm_remember_kind', { kind: kindPhrase(kind) }) }),
};

export function rememberLabel(option: RememberOption): OfferLabel {
  if (option.type === 'rule') return ruleLabels[option.id](option.rule);
  const key = `perm_remember_folder_${option.access}` as const;
  return { words: () => tf(key, { folder: codePlace }), code: option.folder };
}

/** The label of "Never allow", with the pattern that is refused, or the whole kind of action if there is no pattern. */
function neverLabel({ kind, deny_kind = kind, deny_pattern }: ApprovalView): OfferLabel {
  const ruled = ruledPhrase(deny_kind, deny_pattern);
  const words = () => tf('perm_deny_always', { kind: ruled.words() });
  return ruled.code ? { words: () => `${words()}: ${codePlace}`, code: ruled.code } : { words };
}
