import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['app/src/**/*.test.ts', 'practice-platform/**/*.test.ts'],
          testTimeout: 30_000, // many talk to a practice platform, also on a busy machine
          expect: { poll: { timeout: 10_000, interval: 10 } },
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['tests/*/*.journey.ts'],
          globalSetup: 'tools/build-before-journeys.mjs',
          maxWorkers: 3, // each one runs a whole browser
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 10_000, interval: 25 } },
        },
      },
    ],
  },
});
