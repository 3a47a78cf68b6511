// `practice-release.mjs WORKSHOP VERSION KIND` makes a release in the folder WORKSHOP. KIND is a key of `releaseKinds`.
// The practice platform runs this to publish a version.
await import('./typescript.mjs');
const { makePracticeRelease } = await import('./practice-installation.ts');

makePracticeRelease(...process.argv.slice(2));
