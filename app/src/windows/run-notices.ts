// Shows notices when an agent whose work the app follows needs the owner or has answered, while the main window isn't
// focused.
import { businessOfWork } from '../platform/business-scope.ts';
import { api } from '../platform/client.ts';
import { runNews, type RunMessage } from '../runs/run-news.ts';
import { tm } from '../settings/main-words.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { route } from '../shared/platform-path.ts';
import type { Agent } from '../shared/records/basics.ts';
import { approvalIn, type RunEvent } from '../shared/run-events.ts';
import { isNews, markToldLive } from './announced.ts';
import { windowHidden } from './main-window.ts';
import { notify } from './notices.ts';
import { openConversation } from './open-conversation.ts';

export function announceRunNews() {
  return runNews.listen((...message) => {
    if (!windowHidden()) return;
    const words = noticeFor(message);
    if (words === undefined) return;
    const [channel, { agentId, conversationId }] = message;
    const event = channel === 'run:event' ? message[1].event : undefined;
    const approval = event?.event_type === 'approval_requested' ? approvalIn(event) : undefined;
    const businessId = businessOfWork();
    void nameOf(agentId).then((name) => {
      if (loadSessionSecret())
        notify(name, words, () => openConversation(businessId, { agentId, conversationId }, approval));
    });
  });
}

/** The agent's name. Empty if the platform doesn't answer quickly, since the notice shouldn't come late. */
async function nameOf(agentId: string): Promise<string> {
  const path = route`/api/agents/${agentId}`;
  const answer = await api<Agent | { agent: Agent }>('GET', path, undefined, { timeoutMs: 3000 }).catch(
    () => undefined,
  );
  if (!answer) return '';
  return ('agent' in answer ? answer.agent : answer).name;
}

function noticeFor([channel, told]: RunMessage): string | undefined {
  if (channel === 'run:event' && !told.replay) return noticeOfNeed(told.event, told.conversationId);
  if (channel !== 'run:settled' || told.kind !== 'terminal') return undefined;
  // a run that failed or was stopped may have written nothing: then the conversation's latest answer is an older one
  const brokeOff = told.terminal_type && told.terminal_type !== 'run_completed';
  return told.messages?.slice(brokeOff ? -1 : 0).findLast(({ role }) => role !== 'user')?.content;
}

/** The notice for an event with which a run waits for the owner. Notes the event, so that there is no second one. */
function noticeOfNeed({ event_type, title, message, metadata }: RunEvent, conversationId: string) {
  switch (event_type) {
    case 'approval_requested': {
      const id = metadata?.['approval_id'];
      if (id && !isNews(String(id))) return undefined;
      return message || tm('notify_approval', { agent: tm('agent') });
    }
    case 'tool_needs_connection':
      markToldLive('request', conversationId);
      return title || message || tm('notify_connection');
    case 'user_input_requested':
      markToldLive('question', conversationId);
      return message || tm('notify_question');
    default:
      return undefined;
  }
}
