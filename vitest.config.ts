import { defineConfig } from 'vitest/config';
import { testWorkers } from './tools/workers.mjs';

const maxWorkers = testWorkers();

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{app/src,practice-platform,tools}/**/*.test.{ts,tsx}'],
          maxWorkers,
          testTimeout: 30_000, // many talk to a practice platform, also on a busy machine
          expect: { poll: { timeout: 10_000, interval: 10 } },
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['tests/*/*.journey.ts'],
          globalSetup: 'tools/build-before-journeys.mjs',
          maxWorkers,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 10_000, interval: 25 } },
        },
      },
    ],
  },
});
