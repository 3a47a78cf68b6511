// Exports a conversation as JSON or Markdown.
import type { Message } from '../conversation/messages.ts';

const rows = (messages: Message[]) =>
  messages.map(({ id, role, text, createdAt }) => ({ id, role, content: text, created_at: createdAt }));

export const transcriptRows = rows;

export const transcriptJson = (messages: Message[]) =>
  JSON.stringify({ version: 1, messages: rows(messages) }, null, 2);

export const transcriptMarkdown = (messages: Message[]) =>
  messages.map(({ role, text }) => `## ${role}\n\n${text}`).join('\n\n');
