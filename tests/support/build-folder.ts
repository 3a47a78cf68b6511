import { join } from 'node:path';

/** The built app, which `tools/build.mjs` makes before the journeys and the bench. */
export const buildFolder = join(process.cwd(), '.local', 'build');
