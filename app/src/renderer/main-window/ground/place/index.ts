export { agentName, nameAgentsBy } from './agent-name.ts';
export { stateOfVisit } from './state-of-visit.ts';
export { newestSought, seekNewest } from './newest-conversation.ts';
export {
  beginConversation,
  conversationKey,
  isBegun,
  isOpen,
  moveTo,
  moveToBusiness,
  onPlace,
  onRenamed,
  openPlaceKeys,
  place,
  rename,
  stillHere,
  type Renamed,
} from './open-place.ts';
export { paintOrder, whenOpened, whenSettled } from './paint-order.ts';
