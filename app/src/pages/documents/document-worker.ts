// The thread that reads one document. Built as a separate program, so that it doesn't slow down the app's start.
import { parentPort, workerData } from 'node:worker_threads';
import { parse } from './parse.ts';
import type { Reading } from './read-document.ts';

const { bytes, extension, language } = workerData as Reading;
const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
parentPort?.postMessage(parse(file, extension, language));
