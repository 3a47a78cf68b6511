// The entry of the crawler, which runs once for each capture, in a JavaScript context of its own, and leaves there the
// functions that the app calls.
import { createClient } from './client.ts';
import { createEngine } from './engine.ts';
import { scrub } from './secrets.ts';
import { isStaticResource, requestGuard } from './seal-rules.ts';

const core = { createClient, createEngine, scrub, isStaticResource, requestGuard };

export type CrawlerCore = typeof core;

Object.assign(globalThis, { crawlerCore: core });
