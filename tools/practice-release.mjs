// `practice-release.mjs WORKSHOP VERSION KIND` makes a release. The practice platform runs it to publish a version.
await import('./typescript.mjs');
const { makePracticeRelease } = await import('./practice-installation.ts');

makePracticeRelease(...process.argv.slice(2));
