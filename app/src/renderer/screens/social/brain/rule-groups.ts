// Groups rules by where they apply: for every business, for one, for one of its networks, or for one of its styles.
import { networkLabel } from '../../kits/social/index.ts';
import type { Business, Rule } from '../records.ts';
import { named, t } from '../words.ts';

const SCOPES = ['account', 'business', 'channel', 'style'];

export interface RuleGroup {
  id: string;
  label: string;
  rules: Rule[];
}

const placeOf = ({ scope, business, platform, style }: Rule) => [scope, business, platform, style].join('|');

interface Names {
  businessOf(id: string): Pick<Business, 'label'>;
  styleName(id: string): string;
}

/** The groups from the widest scope to the narrowest, then by heading. Within a group the rules keep their order. */
export function groupRules(rules: readonly Rule[], { businessOf, styleName }: Names): RuleGroup[] {
  const groups = new Map<string, RuleGroup & { rank: number }>();
  for (const rule of rules) {
    const id = placeOf(rule);
    const { scope, business, platform, style } = rule;
    const names = {
      b: business && businessOf(business).label,
      p: networkLabel(platform),
      s: style && styleName(style),
    };
    const label = headingOf(scope, names);
    const group = groups.get(id) ?? { id, label, rules: [], rank: SCOPES.indexOf(scope) };
    group.rules.push(rule);
    groups.set(id, group);
  }
  return [...groups.values()].sort((one, other) => {
    const isKnown = one.rank >= 0 && other.rank >= 0;
    return (isKnown ? one.rank - other.rank : 0) || one.label.localeCompare(other.label);
  });
}

const headingOf = (scope: string, values: Record<string, string>) =>
  named('brain.group', scope, '', values) || t('brain.group.business', values);

export const splitByStatus = (rules: readonly Rule[]) => {
  const having = (wanted: string) => rules.filter(({ status }) => status === wanted);
  return { proposed: having('proposed'), active: having('active'), retired: having('retired') };
};
