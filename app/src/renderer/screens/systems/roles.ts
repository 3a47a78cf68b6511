import { t } from './words.ts';

const ROLE_KEYS = {
  owner: 'systemsDashboard.roleOwner',
  shared: 'systemsDashboard.roleShared',
  editor: 'systemsDashboard.roleEditor',
  viewer: 'systemsDashboard.roleViewer',
} as const;

const isKnown = (role: string): role is keyof typeof ROLE_KEYS => Object.hasOwn(ROLE_KEYS, role);

export function roleWords(role: string): string {
  if (isKnown(role)) return t(ROLE_KEYS[role]);
  const words = role.replace(/[-_]/g, ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
