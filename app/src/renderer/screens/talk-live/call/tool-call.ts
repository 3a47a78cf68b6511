// Reads which of the screen's tools the model calls.
import { parsed } from '../../../../shared/json-text.ts';
import { asRecord, asText } from '../../host/index.ts';

export type ToolCall =
  | { tool: 'progress' }
  | { tool: 'approve'; choice: 'yes' | 'no' | 'unclear' }
  | { tool: 'ask'; message: string }
  | { tool: 'build'; instruction: string };

/** Reads a tool call. `name` is empty if the service never announced it. Undefined for an unknown tool. */
export function readToolCall(name: string, given: unknown): ToolCall | undefined {
  const input = readInput(given);
  const message = asText(input.message);
  const instruction = asText(input.instruction);
  if (name === 'get_build_progress') return { tool: 'progress' };
  if (name === 'approve_action') return { tool: 'approve', choice: choiceIn(input.approve ?? false) };
  if (name === 'ask_agent' && message) return { tool: 'ask', message };
  return instruction ? { tool: 'build', instruction } : undefined;
}

/** Reads the owner's decision from a tool call. Only a plain yes may approve. */
const choiceIn = (approve: unknown) => (approve === true ? 'yes' : approve === false ? 'no' : 'unclear');

const readInput = (given: unknown) => asRecord(parsed(asText(given)));
