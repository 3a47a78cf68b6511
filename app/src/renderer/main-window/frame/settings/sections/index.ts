import type { WordKey } from '../../../../words/lookup.ts';
import type { Row } from '../row.ts';
import { accountRows } from './account.ts';
import { agentRows } from './agents.ts';
import { appearanceRows } from './appearance.ts';
import { billingRows } from './billing.ts';
import { connectionRows } from './connections.ts';
import { desktopRows } from './desktop.ts';
import { notificationRows } from './notifications.ts';
import { privacyRows } from './privacy.ts';
import { usageRows } from './usage.ts';

export type SectionName =
  | 'account'
  | 'billing'
  | 'usage'
  | 'appearance'
  | 'notifications'
  | 'agents'
  | 'connections'
  | 'privacy'
  | 'desktop';

export interface Section {
  name: SectionName;
  icon: string;
  title: WordKey;
  intro?: WordKey;
  /** True if a dividing line follows this section in the list. */
  endsGroup?: boolean;
  /** True if the section is hidden from the list when none of its rows is shown. */
  mayBeEmpty?: boolean;
  /** Builds the rows; called only once. */
  rows(): Row[];
}

export const sections: Section[] = [
  { name: 'account', icon: 'person', title: 'account', rows: accountRows },
  { name: 'billing', icon: 'card', title: 'set_billing', rows: billingRows },
  { name: 'usage', icon: 'gauge', title: 'set_usage', rows: usageRows, endsGroup: true },
  { name: 'appearance', icon: 'palette', title: 'set_appearance', rows: appearanceRows },
  {
    name: 'notifications',
    icon: 'bell',
    title: 'set_notifications',
    intro: 'set_notify_intro',
    rows: notificationRows,
  },
  { name: 'agents', icon: 'team', title: 'agents', rows: agentRows },
  { name: 'connections', icon: 'plug', title: 'connections_title', rows: connectionRows, mayBeEmpty: true },
  { name: 'privacy', icon: 'shield', title: 'set_privacy', rows: privacyRows, endsGroup: true },
  { name: 'desktop', icon: 'display', title: 'set_desktop', rows: desktopRows },
];
