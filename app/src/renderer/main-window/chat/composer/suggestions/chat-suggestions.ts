// Suggestions for the chat's text box, based on the last turns of the open conversation.
import { cut } from '../../../../../shared/cut.ts';
import { lookupLanguage } from '../../../../words/lookup.ts';
import { onPlace, place } from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { onRunChanged } from '../../run/index.ts';
import { transcript } from '../../transcript/index.ts';
import { box, paintWithBox } from '../box.ts';
import { onComposerKey } from '../composer-keys.ts';
import { attachComposerGhost } from './suggestions.ts';

const turnsTold = 8;
const longestTurn = 1200;

export function startChatSuggestions() {
  let recent: { role: string; content: string }[] = [];
  const ghost = attachComposerGhost(box(), {
    agentId: () => place.agentId,
    lang: lookupLanguage,
    recent: () => recent,
    takeKeys: (handle) => onComposerKey('suggestion', handle),
  });
  if (!ghost) return;

  transcript().onPainted((messages) => {
    recent = messages
      .filter(({ role, content }) => (role === 'user' || role === 'assistant') && typeof content === 'string')
      .slice(-turnsTold)
      .map(({ role, content }) => ({ role, content: cut(content, longestTurn) }));
    ghost.askNext();
  });
  paintWithBox(ghost.dropIfStale);
  onPlace('left', ghost.clear);
  // once a message is sent, the suggestion for its text is outdated
  onRunChanged(() => state.run.busy && !box().value && ghost.clear());
}
