// The MCP server through which an AI program reads the conversation that asked for its job, and leaves notes for the
// owner. The program starts it as a process of its own. It uses only two files, and is shipped without being built.
import { appendFileSync, readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';

const { QV_NOTES_FILE: notesFile, QV_CONVERSATION_FILE: conversationFile } = process.env;
const MAX_NOTES = 20;
let notes = 0;

const said = (text) => ({ content: [{ type: 'text', text }] });
const refused = (text) => ({ ...said(text), isError: true });

const tools = [
  {
    name: 'read_conversation',
    description:
      'The conversation on the Zevovozo platform that asked for this work: what the owner and their agent said so far. Read it when the brief refers to something said there.',
    inputSchema: { type: 'object', properties: {} },
    call() {
      if (!conversationFile)
        return said('The conversation was not shared with this job. Work from the brief.');
      try {
        return said(readFileSync(conversationFile, 'utf8') || '(empty)');
      } catch {
        return refused('The conversation is no longer available.');
      }
    },
  },
  {
    name: 'tell_owner',
    description:
      'Post a short note into that conversation while you work: progress worth knowing, a result, or a question the owner should see. Keep it to one or two sentences in the language of the conversation. At most 20 notes per job.',
    inputSchema: {
      type: 'object',
      properties: { text: { type: 'string', description: 'The note, at most 2000 characters.' } },
      required: ['text'],
    },
    call(given) {
      const text = `${given?.text ?? ''}`.trim().slice(0, 2000).toWellFormed();
      const unreachable = 'Notes cannot reach the conversation from this job.';
      if (!text) return refused('text is empty');
      if (!notesFile) return said(unreachable);
      if (notes >= MAX_NOTES) return said('Already 20 notes in this job: put the rest in your final answer.');
      try {
        appendFileSync(notesFile, `${JSON.stringify({ text, at: new Date().toISOString() })}\n`, {
          mode: 0o600,
        });
      } catch {
        return refused(unreachable);
      }
      notes++;
      return said('Posted to the conversation.');
    },
  },
];

function answerTo({ method, params }) {
  if (method === 'initialize') {
    const protocolVersion = params?.protocolVersion || '2024-11-05';
    const serverInfo = { name: 'zevovozo', version: '1.0.0' };
    return { result: { protocolVersion, capabilities: { tools: {} }, serverInfo } };
  }
  if (method === 'ping') return { result: {} };
  if (method === 'tools/list') return { result: { tools: tools.map(({ call: _, ...listed }) => listed) } };
  if (method !== 'tools/call') return { error: { code: -32601, message: `method not found: ${method}` } };
  const tool = tools.find(({ name }) => name === params?.name);
  if (!tool) return { error: { code: -32602, message: `unknown tool ${params?.name}` } };
  return { result: tool.call(params.arguments) };
}

const send = (id, answer) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...answer })}\n`);

for await (const line of createInterface({ input: process.stdin })) {
  if (!line.trim()) continue;
  try {
    const message = JSON.parse(line);
    if (message.id !== undefined || message.method === 'initialize') send(message.id, answerTo(message));
  } catch {
    send(null, { error: { code: -32700, message: 'parse error' } });
  }
}
