// `practice-release.mjs WORKSHOP VERSION KIND`: what the practice platform runs when a version is published.
await import('./typescript.mjs');
const { makePracticeRelease } = await import('./practice-installation.ts');

makePracticeRelease(...process.argv.slice(2));
