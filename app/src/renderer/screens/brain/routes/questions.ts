// Questions, their answers, and the chats that they belong to.
import { route } from '../../../../shared/platform-path.ts';
import { asNumber, asRecord, asText, listIn, texts } from '../../host/index.ts';
import type { BrainCalls } from './calls.ts';

export interface Reference {
  /** The marker in the answer's text, such as "S1". */
  label: string;
  filename: string;
  preview: string;
  /** The source's id; empty if the platform names none. */
  source: string;
}

interface SaidMessage {
  role: string;
  content: string;
  references: Reference[];
}

export interface Chat {
  id: string;
  title: string;
  last_message: string;
  message_count: number;
  at: string;
}

interface Question {
  query: string;
  chat_session_id: string;
  source_ids: string[];
  options: {
    chat_session_id: string;
    answer_length: string;
    search_effort: string;
    conversation_history: { role: string; content: string }[];
  };
}

export interface Answer {
  text: string;
  references: Reference[];
  chat: string;
  /** Set when the answer takes longer: the id of the job to poll. */
  job: string;
}

interface AnswerJob {
  status: string;
  result: Answer;
  error: string;
  progress: { message: string; percent: number | undefined };
}

export function questionRoutes({ api, get }: BrainCalls) {
  return {
    async listChats(notebook: string): Promise<Chat[]> {
      const path = route`/api/kb/notebooks/${notebook}/chat-sessions?limit=${200}`;
      return listIn(await get(path), 'sessions')
        .map(asRecord)
        .map((one) => ({
          ...texts(one, 'id', 'title', 'last_message'),
          message_count: asNumber(one.message_count),
          at: asText(one.last_message_at || one.updated_at || one.created_at),
        }));
    },
    async readChat(notebook: string, chat: string): Promise<SaidMessage[]> {
      const path = route`/api/kb/notebooks/${notebook}/chat-sessions/${chat}/messages?limit=${500}`;
      return listIn(await get(path), 'messages')
        .map(asRecord)
        .map((one) => ({
          role: asText(one.role),
          content: asText(one.content),
          references: listIn(one, 'references').map(readReference),
        }));
    },
    async beginChat(notebook: string, title: string): Promise<string> {
      const answer = asRecord(
        await api('POST', route`/api/kb/notebooks/${notebook}/chat-sessions`, { title }),
      );
      return asText(asRecord(answer.session).id) || asText(answer.id);
    },
    ask: async (notebook: string, question: Question) =>
      readAnswer(await api('ASK', route`/api/kb/notebooks/${notebook}/query`, question)),
    async readJob(notebook: string, job: string): Promise<AnswerJob> {
      const answer = asRecord(await get(route`/api/kb/notebooks/${notebook}/query-jobs/${job}`));
      const progress = asRecord(answer.progress);
      return {
        status: asText(answer.status),
        result: readAnswer(answer.result),
        error: asText(answer.error_msg),
        progress: {
          message: asText(progress.message) || asText(progress.stage),
          percent: typeof progress.percent === 'number' ? progress.percent : undefined,
        },
      };
    },
  };
}

function readAnswer(value: unknown): Answer {
  const answer = asRecord(value);
  return {
    text: asText(answer.answer),
    references: listIn(answer, 'references').map(readReference),
    chat: asText(answer.chat_session_id),
    job: answer.answer ? '' : asText(answer.query_job_id),
  };
}

function readReference(value: unknown): Reference {
  const one = asRecord(value);
  return {
    ...texts(one, 'label', 'filename', 'preview'),
    source: asText(one.source_id) || asText(one.doc_id),
  };
}
