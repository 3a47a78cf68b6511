// Pictures, clips and files that need a session, the list of what agents have made, and public files.
import type { Accounts } from '../accounts/accounts.ts';
import type { ConversationStore } from '../conversations/conversation-store.ts';
import { limitOf, type Call, type Routes } from '../server/routes.ts';
import type { Server } from '../server/server.ts';
import { portrait } from './portraits.ts';
import { sampleFile } from './sample-files.ts';

export function privateMedia(
  { address, secondAddress }: Server,
  { accountOf }: Accounts,
  store: ConversationStore,
): Routes {
  const file = ({ ids, headers }: Call) =>
    sampleFile(ids.name ?? '', secondAddress.endsWith(`/${headers.host}`) ? address : secondAddress);
  const privateFile = (call: Call) => {
    accountOf(call);
    return file(call);
  };

  return {
    'GET /api/uploads/agent-avatars/{name}': (call) => {
      accountOf(call);
      return { headers: { 'content-type': 'image/png' }, body: portrait(call.ids.name ?? '') };
    },
    'GET /api/uploads/{name*}': privateFile,
    'GET /api/agent-media/{name*}': privateFile,
    'GET /api/agents/files/{name*}': privateFile,
    'GET /practice/files/{name}': file,
    'GET /api/agent-artifacts': (call) => {
      accountOf(call);
      const wanted = call.query.get('conversation_id');
      const artifacts = store
        .of(call.query.get('agent_id') ?? '')
        .filter(({ id }) => !wanted || id === wanted)
        .flatMap((conversation) => conversation.artifacts?.toReversed() ?? []);
      return { body: { artifacts: artifacts.slice(0, limitOf(call, 200)) } };
    },
  };
}
