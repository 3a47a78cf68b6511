/** Talks to an MCP server: starts it, sends requests and stops it. */
import { homedir } from 'node:os';
import { basename, resolve } from 'node:path';
import { PassThrough } from 'node:stream';
import { cutIntoLines } from '../../foundation/lines.ts';
import { asFields, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { parsed } from '../../shared/json-text.ts';
import { childEnv, onPath, spawnProgram } from '../ai-programs/child-programs.ts';
import { lastOf } from '../executors/command-result.ts';
import { endOf } from '../running-children.ts';
import type { ServerDefinition } from './servers.ts';

type Request = [method: string, params: Fields];

const GREETING: Request = [
  'initialize',
  { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'zevovozo-desktop', version: '1' } },
];
const STDERR_KEPT = 4000;
/** Only secrets of at least this length are hidden: blanking "-y" or "1" everywhere would make messages unreadable. */
const SHORTEST_BLANKED = 4;

/** Starts the server, sends the requests, stops the server, and returns the results in the order of the requests. */
export async function mcpExchange(
  server: ServerDefinition,
  requests: Request[],
  { timeoutMs = 120_000, signal }: { timeoutMs?: number; signal: AbortSignal },
): Promise<unknown[]> {
  const { name, command, args } = server;
  const env = childEnv(server.env);
  const program = basename(command) === command ? onPath(command, env) : resolve(homedir(), command);
  if (signal.aborted) throw new Error('stopped');
  if (!program) throw new Error(`the MCP server ${name} could not start: its program was not found`);

  const blank = (text: string) => blanked(text, program, server);
  let stderr = '';
  const lastWords = (most: number) => (stderr.trim() ? `: ${lastOf(blank(stderr).trim(), most)}` : '');
  let fail: (message: string) => void;
  const failed = new Promise<never>((_, reject) => (fail = (message) => reject(new Error(message))));

  const input = new PassThrough();
  const send = (message: Fields) =>
    input.writable && input.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  let awaited = { id: 0, take(_result: unknown) {} };
  const ask = ([method, params]: Request) =>
    new Promise((take) => {
      awaited = { id: awaited.id + 1, take };
      send({ id: awaited.id, method, params });
    });
  const lines = cutIntoLines((line) => {
    const { id, method, result, error } = asFields(parsed(line, {}));
    if (id === undefined || id === null) return;
    if (method === 'ping') send({ id, result: {} });
    else if (method) send({ id, error: { code: -32601, message: 'not supported by this client' } });
    else if (id !== awaited.id) return;
    else if (error) fail(`${name}: ${blank(textOrJson(asFields(error).message || error))}`);
    else awaited.take(result);
  });

  const tree = spawnProgram(program, args, {
    cwd: homedir(),
    env,
    input,
    endsWithProgram: true,
    onOutput(text, { stream }) {
      if (stream === 'stdout') lines.take(text);
      else stderr = lastOf(stderr + text, STDERR_KEPT);
    },
  });
  const ended = endOf(tree).then(({ exitCode, startFailure }) => {
    if (startFailure) fail(`the MCP server ${name} could not start: ${blank(startFailure.message)}`);
    else fail(`the MCP server ${name} ended (exit ${exitCode})${lastWords(600)}`);
  });
  const timer = setTimeout(
    () => fail(`the MCP server ${name} did not answer in ${Math.round(timeoutMs / 1000)} s${lastWords(400)}`),
    timeoutMs,
  );
  const stop = () => fail('stopped');
  signal.addEventListener('abort', stop);

  async function talk() {
    await ask(GREETING);
    send({ method: 'notifications/initialized' });
    const results = [];
    for (const request of requests) results.push(await ask(request));
    return results;
  }

  try {
    return await Promise.race([talk(), failed]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', stop);
    input.end();
    tree.killTree();
    await ended;
  }
}

/** Hides secrets in a server's output: failing servers often print how they were started. */
function blanked(text: string, program: string, { command, args, env }: ServerDefinition): string {
  const optionValues = args.map((arg) => arg.slice(arg.indexOf('=') + 1));
  const commandPath = basename(command) === command ? '' : command;
  return [program, commandPath, ...args, ...optionValues, ...Object.values(env)]
    .filter((value) => value.length >= SHORTEST_BLANKED)
    .sort((a, b) => b.length - a.length)
    .reduce((rest, value) => rest.replaceAll(value, '[hidden]'), text);
}
