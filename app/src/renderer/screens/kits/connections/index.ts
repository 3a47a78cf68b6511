// What the screens about outside accounts share: who may use a connection, what it covers, and its service's tile.
import './connections-kit.css';

export {
  changeGrants,
  changesBetween,
  readGrants,
  readMailboxAgents,
  shareMailbox,
  shareWith,
  type Grants,
} from './grants.ts';
export { scopeSummary } from './scope-summary.ts';
export { providerTile } from './provider-tile.ts';
