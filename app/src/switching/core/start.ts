// The entry of the crawler. Runs once for each capture, in its own JavaScript context, and leaves its functions there.
import { createClient } from './client.ts';
import { createEngine } from './engine.ts';
import { withoutSecrets } from './secrets.ts';
import { isStaticResource, requestGuard } from './seal-rules.ts';

const core = { createClient, createEngine, withoutSecrets, isStaticResource, requestGuard };

export type CrawlerCore = typeof core;

Object.assign(globalThis, { crawlerCore: core });
