// What the account screens share: common words, parts of forms, and the choice of who may use something.
import './account.css';

export { tabs } from '../../../controls/tabs.ts';
export { copyButton } from './copy-button.ts';
export { field } from '../../host/index.ts';
export { status, statusLine } from './form-parts.ts';
export { checks, keptGrants, type Grants } from './grant-picker.ts';
export { figureTile, newButton, rowActions } from './list-parts.ts';
export { readAgents, readNamed, readOwnedApps, type Named } from './pools.ts';
export { accountWords } from './words.ts';
