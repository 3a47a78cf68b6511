// `npm run words` tells what each language lacks; `out`, `in`, `read` and `check` are explained in docs/words.md.
await import('./typescript.mjs');
const { words } = await import('./words/words.ts');
process.exitCode = words(process.argv.slice(2));
