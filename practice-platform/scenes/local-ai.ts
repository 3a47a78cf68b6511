// Scenes (scripts that an agent plays) that give work to another AI program or an MCP server on the owner's computer,
// step by step.
import type { LocalAiOverview } from '../../app/src/shared/records/local-ai.ts';
import { whyNot, type Outcome, type Script } from '../agents/script.ts';

interface JobView {
  job_id: string;
  running: boolean;
  next_from: number;
  answer: string;
  files: { name: string }[];
  uploads?: { name: string; download_url?: string }[];
}

const resultOf = <Result>({ result }: Outcome): Result => Object(result);
const failure = (outcome: Outcome) => ({ say: `That didn’t work. ${whyNot(outcome)}` });
const switchedOff = { say: 'AI programs and MCP servers are turned off in your settings.' };

/** Gives the message as a task to the AI program that it names, else to the first one. */
export const job = (): Script =>
  async function* ({ computer, message }) {
    const listed = await computer.ask('agents_list', {});
    if (listed.status !== 'completed') return yield failure(listed);
    const { enabled, agents } = resultOf<LocalAiOverview>(listed);
    if (!enabled) return yield switchedOff;
    const program = agents.find(({ id }) => message.toLowerCase().includes(id)) ?? agents[0];
    if (!program) return yield { say: 'I didn’t find an AI program on your computer.' };
    const { id: agent, name } = program;

    if (program.signed_in === false) {
      const signIn = await computer.ask('agent_signin', { agent });
      if (!resultOf<{ signed_in?: boolean }>(signIn).signed_in)
        return yield { say: `Sign in to ${name}, then ask me again.` };
    }
    const conversation = `Owner: ${message}`;
    const task = {
      agent,
      task: message,
      conversation,
      purpose: 'try it out',
      upload: true,
      wait_seconds: 10,
    };
    let outcome = await computer.ask('agent_run', task);
    while (resultOf<JobView>(outcome).running) {
      const { job_id, next_from: from } = resultOf<JobView>(outcome);
      outcome = await computer.ask('agent_output', { job_id, from, wait_seconds: 60 });
    }
    if (outcome.status !== 'completed') return yield failure(outcome);

    const { answer, files, uploads = [] } = resultOf<JobView>(outcome);
    for (const { name: title, download_url: url } of uploads)
      if (url) yield { made: { kind: 'document', title, url } };
    const made = files.length ? `\n\nIt made ${files.map((file) => `\`${file.name}\``).join(', ')}.` : '';
    yield { say: `${name} says: ${answer}${made}` };
  };

/** Lists a server's tools, and calls one that needs no data from the owner. */
export const tool = (): Script =>
  async function* ({ computer, message }) {
    const listed = await computer.ask('agents_list', {});
    if (listed.status !== 'completed') return yield failure(listed);
    const { enabled, servers } = resultOf<LocalAiOverview>(listed);
    if (!enabled) return yield switchedOff;
    const server = (servers.find(({ name }) => message.includes(name)) ?? servers[0])?.name;
    if (!server) return yield { say: 'I didn’t find an MCP server on your computer.' };

    const offered = await computer.ask('mcp_call', { server });
    if (offered.status !== 'completed') return yield failure(offered);
    const names = resultOf<{ tools: { name: string }[] }>(offered).tools.map(({ name }) => name);
    const harmless = names.find((name) => ['echo', 'list_allowed_directories'].includes(name));
    if (!harmless) return yield { say: `The server ${server} has these tools: ${names.join(', ')}.` };
    const given = harmless === 'echo' ? { message } : {};
    const called = await computer.ask('mcp_call', { server, tool: harmless, arguments: given });
    if (called.status !== 'completed') return yield failure(called);
    yield {
      say: `The server ${server} has ${names.length} tools. \`${harmless}\` says: ${resultOf<{ text: string }>(called).text}`,
    };
  };
