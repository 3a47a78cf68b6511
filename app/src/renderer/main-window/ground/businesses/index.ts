// The owner's businesses, the open one, and the switcher between them.
import './businesses.css';

export {
  loadBusinesses,
  rereadBusinesses,
  startBusinesses,
  switchBusiness,
  switchesDone,
} from './business-list.ts';
export { businessDisplayName, businesses } from './record.ts';
