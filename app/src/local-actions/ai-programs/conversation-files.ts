/**
 * Connects a job of an AI program with the conversation that asked for it. One file holds the conversation's text;
 * lines that the program adds to a second file are posted to the conversation.
 */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { asFields, textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { parsed } from '../../shared/json-text.ts';
import { lastOf } from '../executors/command-result.ts';
import { BRIDGE_NAME } from './known-programs.ts';
import type { ScratchFiles } from './scratch-files.ts';

/** If a job doesn't get one of these files, the file's path is empty. */
interface ConversationFiles {
  conversationFile: string;
  notesFile: string;
  mcpConfig: string;
  env: Record<string, string>;
}

const CONVERSATION_SHARED = 60_000;
const MAX_NOTES = 20;
const LONGEST_NOTE = 2000;
const FLUSH_MS = 2000;

export function prepareConversationFiles(
  files: ScratchFiles,
  conversation: unknown,
  { takesNotes, asTools }: { takesNotes: boolean; asTools: boolean },
): ConversationFiles {
  const shared = typeof conversation === 'string' ? lastOf(conversation, CONVERSATION_SHARED) : '';
  const conversationFile = shared.trim() && files.temporary('conversation.md', shared);
  if (!takesNotes) return { conversationFile, notesFile: '', mcpConfig: '', env: {} };

  const notesFile = files.temporary('notes.jsonl');
  const env = {
    QV_NOTES_FILE: notesFile,
    ...(conversationFile && { QV_CONVERSATION_FILE: conversationFile }),
  };
  const script = fileURLToPath(new URL('qv-bridge-mcp.mjs', import.meta.url));
  const mcpServers = { [BRIDGE_NAME]: { type: 'stdio', command: process.execPath, args: [script], env } };
  const mcpConfig = asTools ? files.temporary('mcp.json', JSON.stringify({ mcpServers })) : '';
  return { conversationFile, notesFile, mcpConfig, env };
}

/** The part of the task that tells the AI program how to read the conversation and how to post notes to it. */
export function linesAboutConversation({
  conversationFile,
  notesFile,
  mcpConfig,
}: ConversationFiles): string {
  const reading = mcpConfig
    ? 'can be read with the read_conversation tool'
    : `is in the file ${conversationFile}`;
  const telling = mcpConfig
    ? 'To tell the owner something while you work (progress worth knowing, a result, a question), use the tell_owner tool: it posts into that conversation. A few notes at most; your final answer still goes back as the result.'
    : `To tell the owner something while you work, append one line of text to the file ${notesFile}: each line is posted into that conversation (at most ${MAX_NOTES}).`;
  const lines = [
    conversationFile && `The conversation on the Zevovozo platform that asked for this work ${reading}.`,
    notesFile && telling,
  ].filter(Boolean);
  return lines.length ? `\n\n${lines.join('\n')}` : '';
}

/**
 * Posts each line that an AI program adds to its notes file. The returned function ends this and posts the last lines.
 * `post` must not reject.
 */
export function followNotes(notesFile: string, post: (text: string) => Promise<void>): () => Promise<void> {
  let position = 0;
  let posted = 0;
  let flushing: Promise<unknown> | undefined;

  async function flushNotes({ isLast }: { isLast: boolean }) {
    if (posted >= MAX_NOTES) return;
    const unread = (await readFile(notesFile, 'utf8').catch(() => '')).slice(position);
    const whole = isLast ? unread : unread.slice(0, unread.lastIndexOf('\n') + 1);
    position += whole.length;
    const notes = whole.split('\n').map(noteOf).filter(Boolean);
    for (const note of notes.slice(0, MAX_NOTES - posted)) {
      posted++;
      await post(note);
    }
  }

  const timer = setInterval(() => {
    flushing ??= flushNotes({ isLast: false }).finally(() => (flushing = undefined));
  }, FLUSH_MS);
  return async () => {
    clearInterval(timer);
    await flushing;
    await flushNotes({ isLast: true });
  };
}

function noteOf(line: string): string {
  const value = parsed(line);
  return cut((asFields(value) === value ? textOrJson(asFields(value).text) : line).trim(), LONGEST_NOTE);
}
