/** Turns a program's output into readable progress and a final answer. Each program has its own format. */
import { readFile } from 'node:fs/promises';
import { cutIntoLines } from '../../foundation/lines.ts';
import { asFields, asList, asNumber, asRecords, textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { parsed } from '../../shared/json-text.ts';
import { lastOf } from '../executors/command-result.ts';
import { MAX_TEXT_RESULT } from '../kind-row.ts';

export interface JobAnswer {
  answer: string;
  is_error?: boolean;
  error?: string;
  session_id?: string;
  turns?: number;
  their_plan_cost_usd?: number;
  refused_steps?: string[];
}

export type JobOutput = ReturnType<typeof openJobOutput>;

const READABLE_KEPT = 200_000;
const RAW_KEPT = 400_000;
const TELLING_INPUTS = ['command', 'file_path', 'path', 'pattern', 'url', 'description'];

/** `format` is a known program's id. The output of other programs is taken as plain text. */
export function openJobOutput(format: string | undefined, sessionId: string, onGrown: () => void) {
  let readable = '';
  let raw = '';
  let written = 0;
  let final: JobAnswer | undefined;
  const events = cutIntoLines((line) => pushOutput(claudeEvent(line)));

  /** Adds to a text and keeps its end. Cuts only at twice the limit, because each cut copies the whole text. */
  const grown = (kept: string, text: string, most: number) =>
    kept.length > 2 * most ? lastOf(kept + text, most) : kept + text;

  function pushOutput(text: string) {
    if (!text) return;
    const lines = text.endsWith('\n') ? text : `${text}\n`;
    readable = grown(readable, lines, READABLE_KEPT);
    written += lines.length;
    onGrown();
  }

  function claudeEvent(line: string): string {
    const value = parsed(line);
    if (value === undefined) return line;
    const event = asFields(value);
    if (event.type === 'assistant')
      return asRecords(asFields(event.message).content).map(shownPart).filter(Boolean).join('\n');
    if (event.type === 'system' && event.subtype === 'init')
      sessionId = textOrJson(event.session_id) || sessionId;
    if (event.type === 'result') {
      const denials = asList(event.permission_denials).slice(0, 10);
      final = {
        answer: textOrJson(event.result),
        is_error: Boolean(event.is_error),
        session_id: textOrJson(event.session_id) || sessionId,
        turns: asNumber(event.num_turns),
        ...(typeof event.total_cost_usd === 'number' && { their_plan_cost_usd: event.total_cost_usd }),
        ...(denials.length > 0 && {
          refused_steps: denials.map((denial) => textOrJson(asFields(denial).tool_name || denial)),
        }),
      };
    }
    return '';
  }

  return {
    pushOutput,
    take(text: string, { stream }: { stream: 'stdout' | 'stderr' }) {
      if (stream === 'stderr') return pushOutput(text);
      if (format === 'claude') return events.take(text);
      raw = grown(raw, text, RAW_KEPT);
      pushOutput(text);
    },
    /** How many characters of progress there were in all, including those no longer kept. */
    written: () => written,
    last: (most: number) => lastOf(readable, most),

    /** Returns the program's final answer. Call when the program has ended. */
    async answer(lastFile: string): Promise<JobAnswer> {
      events.end();
      if (format === 'claude') return final ?? { answer: lastOf(readable, MAX_TEXT_RESULT) };
      const lastMessage = format === 'codex' && (await readFile(lastFile, 'utf8').catch(() => ''));
      if (lastMessage) return { answer: cut(lastMessage, MAX_TEXT_RESULT) };
      return (format === 'gemini' && geminiAnswer(raw)) || { answer: lastOf(raw, MAX_TEXT_RESULT) };
    },
  };
}

function shownPart({ type, text, name, input }: Record<string, unknown>): string {
  if (type === 'text') return textOrJson(text).trim();
  if (type !== 'tool_use') return '';
  const about = TELLING_INPUTS.map((key) => textOrJson(asFields(input)[key])).find(Boolean);
  return `→ ${textOrJson(name)}${about ? `: ${cut(about, 200)}` : ''}`;
}

function geminiAnswer(raw: string): JobAnswer | undefined {
  const value = parsed(raw);
  if (asFields(value) !== value) return undefined;
  const { response, error } = asFields(value);
  const answer = cut(textOrJson(response), MAX_TEXT_RESULT);
  return error ? { answer, is_error: true, error: textOrJson(asFields(error).message || error) } : { answer };
}
