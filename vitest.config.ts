import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { testWorkers } from './tools/workers.mjs';

const maxWorkers = testWorkers();
/**
 * With `QV_SHAKEN`, the practice platform answers late (see `practice-platform/server/shaken.ts`). The time limits
 * below are then three times as long for journeys, which are tests of the running app.
 */
const patience = process.env.QV_SHAKEN ? 3 : 1;

/**
 * Most test files named `walk…` or `typed…` go through many screens and take minutes, so these files begin first. If
 * one began last, the other workers would have nothing left to do while it runs.
 */
class WalksFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    const isWalk = ({ moduleId }: TestSpecification) => /\/(walk|typed)[^/]*$/.test(moduleId);
    return [...sorted.filter(isWalk), ...sorted.filter((file) => !isWalk(file))];
  }
}

export default defineConfig({
  test: {
    globalSetup: 'tools/own-temporary-folder.mjs', // once for both projects
    sequence: { sequencer: WalksFirst },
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
          testTimeout: 60_000 * patience,
          hookTimeout: 60_000 * patience,
          expect: { poll: { timeout: 10_000 * patience, interval: 25 } },
        },
      },
    ],
  },
});
