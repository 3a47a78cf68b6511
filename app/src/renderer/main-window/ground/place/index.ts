export { agentName, nameAgentsBy } from './agent-name.ts';
export { stateOfVisit } from './kept-for.ts';
export { newestSought, seekNewest } from './newest.ts';
export {
  beginConversation,
  conversationKey,
  isBegun,
  isOpen,
  moveTo,
  moveToBusiness,
  onPlace,
  onRenamed,
  openKeys,
  place,
  rename,
  stillHere,
  type Renamed,
} from './open-place.ts';
export { paintOrder, whenOpened, whenSettled } from './paint-order.ts';
