/** Lists the tools of an MCP server for an agent, or calls one of them. */
import { asCount, asFields, asRecords, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { notes } from '../../shared/approval-notes.ts';
import { cut, shortened } from '../../shared/cut.ts';
import { localAgentsGate } from '../ai-programs/programs.ts';
import { LONGEST_WAIT_SECONDS, MAX_TEXT_RESULT, programFolder, type KindRow } from '../kind-row.ts';
import { foldersNamedIn } from '../named-folders.ts';
import { endingWithRun } from '../running-children.ts';
import { mcpExchange } from './exchange.ts';
import { mcpServers, newStartOf, startText } from './servers.ts';

const CALL_SECONDS = { usual: 120, least: 10, most: LONGEST_WAIT_SECONDS };
const LIST_MS = 60_000;
const MOST_TOOLS = 150;
const LONGEST_SCHEMA = 2000;
const STARTS_ANEW = 'the command line of this MCP server has just changed; nothing was started. Ask again.';

export const mcpCallRow: KindRow = {
  async request({ payload }) {
    localAgentsGate();
    const server = (await mcpServers()).get(textOrJson(payload.server));
    const new_start = server && newStartOf(server);
    const named = foldersNamedIn(payload.arguments);
    const works_in = named.length ? named : foldersNamedIn(server?.args.slice(1)).slice(-1);
    // colons are encoded, because rules take the server's name up to the first colon
    const name = textOrJson(payload.server).replace(/[%:]/g, encodeURIComponent);
    return { target: `${name}:${textOrJson(payload.tool)}`, works_in, ...(new_start && { new_start }) };
  },

  subject: ({ action: { payload } }) =>
    [payload.server, payload.tool].map(textOrJson).filter(Boolean).join(' → '),

  async card({ action: { payload }, request }) {
    const server = (await mcpServers()).get(textOrJson(payload.server));
    // the command line has changed since the request was judged: the owner would see the new one, but confirm the old
    if (request.new_start && (!server || newStartOf(server) !== request.new_start))
      throw new Error(STARTS_ANEW);
    return {
      detail: textOrJson(payload.tool) && JSON.stringify(asFields(payload.arguments), null, 1),
      note_keys: notes('perm_mcp_call_note', Boolean(request.new_start) && 'perm_mcp_start_note'),
      ...(server && request.new_start && { starts: startText(server) }),
    };
  },

  // a call without a tool only lists the server's tools, which changes no files
  changedFolder: (asked) => (asked.action.payload.tool ? programFolder(asked) : undefined),

  execute({ action, signal }) {
    localAgentsGate();
    return endingWithRun(action, (runEnded) => mcpCall(action.payload, AbortSignal.any([signal, runEnded])));
  },
};

async function mcpCall(payload: Fields, signal: AbortSignal) {
  const [name, tool] = [textOrJson(payload.server), textOrJson(payload.tool)];
  const servers = await mcpServers();
  const server = servers.get(name);
  if (!server) {
    const others = servers.size ? `. There are: ${[...servers.keys()].join(', ')}` : '';
    throw new Error(`no MCP server named "${name}" on this computer${others}`);
  }
  if (newStartOf(server)) throw new Error(STARTS_ANEW);

  if (!tool) {
    const [listed] = await mcpExchange(server, [['tools/list', {}]], { timeoutMs: LIST_MS, signal });
    const tools = asRecords(asFields(listed).tools).slice(0, MOST_TOOLS).map(listedTool);
    return { server: name, source: server.source, tools };
  }
  const timeoutMs = asCount(payload.timeout_seconds, CALL_SECONDS) * 1000;
  const params = { name: tool, arguments: asFields(payload.arguments) };
  const [answered] = await mcpExchange(server, [['tools/call', params]], { timeoutMs, signal });
  const result = asFields(answered);
  return { server: name, tool, is_error: Boolean(result.isError), ...contentText(result) };
}

function listedTool({ name, description, inputSchema }: Fields) {
  const schema = asFields(inputSchema);
  const schemaText = JSON.stringify(schema);
  return {
    name: textOrJson(name),
    description: cut(textOrJson(description), 400),
    input_schema: schemaText.length > LONGEST_SCHEMA ? shortened(schemaText, LONGEST_SCHEMA) : schema,
  };
}

function contentText({ content, structuredContent }: Fields) {
  const texts: string[] = [];
  const not_text: string[] = [];
  for (const { type, text, resource } of asRecords(content)) {
    const embedded = type === 'resource' && asFields(resource).text;
    if (type === 'text') texts.push(textOrJson(text));
    else if (embedded) texts.push(textOrJson(embedded));
    else if (type) not_text.push(textOrJson(type));
  }
  const text = texts.join('\n\n') || textOrJson(structuredContent);
  return {
    text: cut(text, MAX_TEXT_RESULT),
    ...(text.length > MAX_TEXT_RESULT && { truncated: true }),
    ...(not_text.length > 0 && { not_text }),
  };
}
