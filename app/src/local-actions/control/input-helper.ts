/** The helper program that uses the owner's keyboard and mouse, one request at a time. Killing it stops all input. */
import { randomUUID } from 'node:crypto';
import { PassThrough } from 'node:stream';
import { asciiJson } from '../../foundation/ascii-json.ts';
import { cutIntoLines } from '../../foundation/lines.ts';
import { asFields, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { startProgram } from '../../foundation/process-tree.ts';
import { parsed } from '../../shared/json-text.ts';
import { shell } from '../../shell/index.ts';

interface Helper {
  input: PassThrough;
  waiting: Map<string, { answer(reply: Fields): void; fail(message: string): void }>;
  kill(): void;
}

export interface HelperRequest extends Fields {
  op: string;
}

/** Requests that only read the screen. All others use the keyboard or mouse. */
const LOOKS = ['elements', 'ui_locate', 'ui_front'];

let helper: Helper | undefined;
let chain: Promise<unknown> = Promise.resolve();

/** Sends a request to the helper, and resolves or rejects with its reply. Aborting kills it, even while it types. */
export function askInputHelper(
  request: HelperRequest,
  { timeoutMs = 15_000, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<Fields> {
  const ask = () => send(request, timeoutMs, signal);
  const stop = () => resetInputHelper('Zevovozo shows a dialog that only the owner may answer');
  const result = chain.then(() => (LOOKS.includes(request.op) ? ask() : shell.giveAgentsInput(ask, stop)));
  chain = result.catch(() => {});
  return result;
}

/** Kills the helper. The next request starts a new one. */
export function resetInputHelper(why: string) {
  const old = helper;
  if (!old) return;
  helper = undefined;
  chain = Promise.resolve();
  failAll(old, `input helper reset (${why})`);
  old.kill();
}

async function send(request: HelperRequest, timeoutMs: number, signal?: AbortSignal): Promise<Fields> {
  const ownProcess = helper ? 0 : await shell.windowProcess();
  if (signal?.aborted) throw new Error('cancelled');
  const current = ensurePs(ownProcess);
  const id = randomUUID();
  let timer: NodeJS.Timeout | undefined;
  const stop = () => helper === current && resetInputHelper('step aborted');
  try {
    return await new Promise<Fields>((resolve, reject) => {
      const fail = (message: string) => reject(new Error(message));
      current.waiting.set(id, { answer: resolve, fail });
      timer = setTimeout(() => {
        current.waiting.delete(id);
        fail('input helper timeout');
        if (helper === current) resetInputHelper('timeout');
      }, timeoutMs);
      signal?.addEventListener('abort', stop);
      current.input.write(`${asciiJson({ ...request, id })}\n`, (failure) => {
        if (failure) fail(`input helper write failed: ${failure.message}`);
      });
    });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
    current.waiting.delete(id);
  }
}

function ensurePs(ownProcess: number): Helper {
  if (helper) return helper;
  const command = shell.inputHelper();
  if (!command) throw new Error('this desktop lets no program use its keyboard and mouse');
  const input = new PassThrough();
  const waiting: Helper['waiting'] = new Map();
  const lines = cutIntoLines((line) => hear(line, waiting));
  const tree = startProgram(command.program, [...command.args, String(ownProcess)], {
    input,
    onOutput: (text, { stream }) => stream === 'stdout' && lines.take(text),
  });
  const started: Helper = { input, waiting, kill: tree.killTree };
  helper = started;
  void tree.ended.then(({ startFailure }) => {
    if (helper === started) helper = undefined;
    failAll(
      started,
      startFailure ? `input helper could not start: ${startFailure.message}` : 'input helper exited',
    );
  });
  return started;
}

function hear(line: string, waiting: Helper['waiting']) {
  if (!line.startsWith('{')) return;
  const reply = asFields(parsed(line, {}));
  if (reply.ready === true) return;
  const [only] = waiting.size === 1 ? waiting.keys() : [];
  const id = reply.id === undefined || reply.id === null ? only : textOrJson(reply.id);
  const asker = id === undefined ? undefined : waiting.get(id);
  if (!asker || id === undefined) return;
  waiting.delete(id);
  if (reply.ok === true) asker.answer(reply);
  else asker.fail(textOrJson(reply.error) || 'input failed');
}

function failAll({ waiting }: Helper, message: string) {
  for (const { fail } of waiting.values()) fail(message);
  waiting.clear();
}
