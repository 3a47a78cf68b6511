// The thread that reads one document and ends. It is built as a program of its own, so the app's start never loads it.
import { parentPort, workerData } from 'node:worker_threads';
import { parse } from './parse.ts';
import type { Reading } from './read-document.ts';

const { bytes, extension, language } = workerData as Reading;
const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
parentPort?.postMessage(parse(file, extension, language));
