export { agentName, nameAgentsBy } from './agent-name.ts';
export { keptFor } from './kept-for.ts';
export { isOpen, moveTo, moveToBusiness, nameConversation, onPlace, place, stillHere } from './open-place.ts';
export { paintOrder, whenOpened, whenSettled } from './paint-order.ts';
