// The owner's businesses, the open one, and the switcher between them.
import './businesses.css';
import { lateWithWords } from '../../../words/late-words.ts';
import type { ManagerOptions } from './manager/business-manager.ts';

export { rereadBusinesses, startBusinesses, switchBusiness, switchesDone } from './business-list.ts';
export { businessDisplayName, businesses, qv2OfOpenBusiness } from './open-business.ts';

const manager = lateWithWords(() => import('./manager/business-manager.ts'));

export const openBusinessManager = (options: ManagerOptions) =>
  manager.open((it) => it.openBusinessManager(options));
