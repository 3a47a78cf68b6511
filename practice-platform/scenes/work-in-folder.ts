// Scenes (scripts that an agent plays) that work on the owner's computer. They only touch files whose names begin with
// "practice-".
import { join } from 'node:path';
import { whyNot, type Outcome, type OwnersComputer, type Script } from '../agents/script.ts';

/** The files for `#work`. Missing ones are created in the folder. */
export const practiceFiles = {
  'practice-prices.csv': [
    'product,price',
    ...['Bagel,1.40', 'Baguette,2.10', 'Brioche,3.60', 'Challah,4.50', 'Ciabatta,2.40', 'Croissant,1.80'],
    ...['Rye bread,3.20', 'Rye roll,0.90', 'Sourdough,4.20', 'Spelt bread,3.90', 'Strudel,3.10', ''],
  ].join('\n'),
  'practice-notes.md': '# Notes\n\nRye flour costs more from this month on.\nהמחירים כוללים מע״מ.\n',
  'practice-old-offer.txt': 'Two loaves for the price of one.\nUntil the end of May.\n',
};

const checkScript = `// Checks one order every quarter of a second.
const orders = Number(process.argv[2]) * 4;
for (let order = 1; order <= orders; order++) {
  console.log(\`\\x1b[32mok\\x1b[0m  order \${1000 + order} has the new prices\`);
  await new Promise((done) => setTimeout(done, 250));
}
`;

/** Reads and changes two files, deletes a third, and runs a command that prints for this many seconds. */
export const work = (seconds = 20): Script =>
  async function* ({ computer }) {
    const { folder: cwd } = computer;
    if (!cwd) return yield { say: 'Choose a folder for this conversation and I’ll get started.' };
    const write = (name: string, content: string) =>
      computer.ask('write_file', { path: join(cwd, name), content, overwrite: true });
    const run = (command: string) =>
      computer.ask('run_command', { command, cwd, timeout_seconds: seconds + 30 });

    const prices = await contentOf(computer, 'practice-prices.csv');
    const notes = await contentOf(computer, 'practice-notes.md');
    const raised = prices.replace(/(?<=^Rye.*,)[\d.]+/gm, (price) => (Number(price) + 0.2).toFixed(2));
    const jobs = [
      () => write('practice-prices.csv', raised),
      () => write('practice-notes.md', `${notes}Everything with rye went up by 0.20.\n`),
      () => write('practice-check.mjs', checkScript),
      () => run(`${process.platform === 'win32' ? 'del' : 'rm -f'} practice-old-offer.txt`),
      () => run(`node practice-check.mjs ${seconds}`),
    ];
    for (const job of jobs) {
      const outcome = await job();
      if (outcome.status !== 'completed') return yield { say: gaveUp(outcome) };
    }
    yield {
      say: 'I raised the prices of everything with rye, removed the old offer and checked the orders.',
    };
  };

async function contentOf(computer: OwnersComputer, name: keyof typeof practiceFiles): Promise<string> {
  const { result } = await computer.ask('read_file', { path: join(computer.folder, name) });
  const { content = practiceFiles[name] }: { content?: string } = Object(result);
  return content;
}

/** Prints 3.4 MB in about two seconds. The app stops a command after 4 MB, so `print` runs this three times. */
const printLine = [
  'let n=0;const t=setInterval(()=>{let s=String();',
  "for(let i=0;i<100;i++)s+='Packing 10%\\rPacking 60%\\rPacked parcel '+(n*100+i)+' '.padEnd(40,'.')+' ok\\n';",
  'process.stdout.write(s);if(++n==400)clearInterval(t)},4)',
].join('');

export const print = (): Script =>
  async function* ({ computer }) {
    for (let part = 0; part < 3; part++) {
      const outcome = await computer.ask('run_command', { command: `node -e "${printLine}"` });
      if (outcome.status !== 'completed') return yield { say: gaveUp(outcome) };
    }
    yield { say: 'That was 10 MB of output.' };
  };

const gaveUp = (outcome: Outcome) => `I had to stop. ${whyNot(outcome)}`;
