// The practice platform as a process of its own: `--port N`, else the port of `npm start`.
import { parseArgs } from 'node:util';
import { practicePort, startPracticePlatform } from './index.ts';

const { values } = parseArgs({ options: { port: { type: 'string', default: String(practicePort) } } });
const { address } = await startPracticePlatform({ port: Number(values.port) });
console.log(`Practice platform: ${address}`);
