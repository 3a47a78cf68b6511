import { isKeyOf } from '../host/index.ts';
import { t } from './words.ts';

const ROLE_KEYS = {
  owner: 'systemsDashboard.roleOwner',
  shared: 'systemsDashboard.roleShared',
  editor: 'systemsDashboard.roleEditor',
  viewer: 'systemsDashboard.roleViewer',
} as const;

export function roleWords(role: string): string {
  if (isKeyOf(ROLE_KEYS, role)) return t(ROLE_KEYS[role]);
  const words = role.replace(/[-_]/g, ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
