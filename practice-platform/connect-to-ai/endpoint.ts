// The endpoint that outside AI clients call by the Model Context Protocol (MCP). It knows the protocol's first three
// requests, and answers each with plain JSON.
import { randomUUID } from 'node:crypto';
import type { AppStore } from '../apps/app-store.ts';
import { html, page } from '../server/page.ts';
import { asText, Refusal, timeNow, type Call as Request, type Routes } from '../server/routes.ts';
import { secondsAgo, type Call, type Token } from './tokens.ts';

const appArgument = {
  type: 'object',
  properties: { app_id: { type: 'string', description: 'The app’s id' }, text: { type: 'string' } },
};

const tools = [
  { name: 'list_apps', scope: 'read', description: 'The apps that this token reaches.' },
  { name: 'read_files', scope: 'files:read', description: 'Read the files of an app.' },
  { name: 'write_files', scope: 'files:write', description: 'Change the files of an app.' },
];

export function mcpEndpoint(tokens: Token[], calls: Call[], { allApps }: AppStore): Routes {
  const clientOfSession = new Map<string, { name: string; version: string }>();

  function tokenOf({ headers }: Request) {
    const secret = headers.authorization?.replace(/^Bearer /, '');
    const token = tokens.find((one) => one.secret === secret && one.status === 'active');
    if (!token) throw new Refusal(401, 'This token is not valid');
    return token;
  }

  function seen(token: Token, session: string) {
    const client = clientOfSession.get(session);
    token.last_activity_at = secondsAgo(0);
    if (!client) return;
    const { name, version } = client;
    const others = token.clients.filter(({ key }) => key !== name);
    token.clients = [...others, { key: name, name, version, last_seen_at: secondsAgo(0) }];
  }

  function use(token: Token, name: string, appId: string) {
    const tool = tools.find((one) => one.name === name);
    if (!tool) return 'Unknown tool';
    if (!token.scopes.includes(tool.scope)) return `This token lacks the permission ${tool.scope}`;
    if (appId && token.app_id && appId !== token.app_id) return 'This token is for another app';
    return '';
  }

  function callTool(token: Token, params: Record<string, unknown>) {
    const [name, appId] = [asText(params.name), asText(Object(params.arguments).app_id)];
    const error_message = use(token, name, appId);
    token.usage_count++;
    calls.unshift({
      owner: token.owner,
      tool_name: name,
      status: error_message ? 'denied' : 'success',
      app_id: appId || token.app_id,
      token_label: token.label,
      error_message,
      created_at: timeNow(),
    });
    const reached = allApps().filter(({ id, owner_id }) =>
      token.app_id ? id === token.app_id : owner_id === token.owner,
    );
    const text = error_message || reached.map((app) => app.name).join(', ');
    return { content: [{ type: 'text', text }], isError: !!error_message };
  }

  return {
    'POST /api/mcp': (call) => {
      const token = tokenOf(call);
      const { id, method, params } = call.body as { id?: number; method?: string; params?: object };
      const given = Object(params) as Record<string, unknown>;
      if (id === undefined) return { status: 202 };
      const session = call.headers['mcp-session-id']?.toString() ?? randomUUID();
      if (method === 'initialize') clientOfSession.set(session, Object(given.clientInfo));
      seen(token, session);
      const answers: Record<string, () => object> = {
        initialize: () => ({
          protocolVersion: given.protocolVersion,
          capabilities: { tools: {} },
          serverInfo: { name: 'practice-platform', version: '1.0.0' },
        }),
        'tools/list': () => ({
          tools: tools.map(({ name, description }) => ({ name, description, inputSchema: appArgument })),
        }),
        'tools/call': () => callTool(token, given),
      };
      const answer = answers[method ?? ''];
      const outcome = answer
        ? { result: answer() }
        : { error: { code: -32601, message: 'Method not found' } };
      return { headers: { 'mcp-session-id': session }, body: { jsonrpc: '2.0', id, ...outcome } };
    },
    // there are no event streams, and no sessions to end
    'GET /api/mcp': () => ({ status: 405 }),
    'DELETE /api/mcp': () => ({ status: 405 }),
    'GET /api/mcp/docs': () =>
      page('Connect an AI client', html`<p>Create a token in the app and paste its block.</p>`),
  };
}
