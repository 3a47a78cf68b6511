/** The owner's apps, and whether the business uses the time clock, which records its employees' hours. */
import { listApps, thumbnail } from '../platform/app-catalogue.ts';
import { api } from '../platform/client.ts';
import { answer } from './registry.ts';

export function registerAppChannels() {
  answer('apps:list', listApps);
  answer('apps:thumbnail', (appId) => thumbnail(appId));
  answer('feature:time-clock', async () => {
    const access = await api<{ enabled?: unknown } | null>('GET', '/api/time-clock/access').catch(() => null);
    return access?.enabled === true;
  });
}
