import { execFileSync } from 'node:child_process';
import { closeSync, existsSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { countsWrittenBytes } from './mounts.ts';
import { GROUP_MARK } from './process-identity.ts';
import {
  holdersOf,
  haveAnyEnded,
  isOpenAnywhere,
  othersAreIn,
  ownersWriters,
  programsIn,
  savedBeside,
  savedByEditors,
  seePrograms,
  startedWith,
  writersOfDeleted,
  writtenSoFar,
} from './programs-using-files.ts';

const watching = `exec "${process.execPath}" -e 'fs.watch("site/pages")'`;

test.runIf(process.platform === 'linux').each([
  ['stands in it', 'exec sleep 60', 'site', true],
  ['has a file of it open', 'exec sleep 60 <site/pages/a.html', '', true],
  ['watches the folder of the changed file', watching, '', true],
  ['is elsewhere', 'exec sleep 60', 'sites', false],
  ['provides the disk', 'exec sleep 60 3<>/dev/fuse', 'site', false],
])('a program that %s', async (_, command, cwd, isThere) => {
  const home = makeFolder({ 'site/pages/a.html': 'a', 'sites/': '' });
  startAside(command, join(home, cwd));
  const site = join(home, 'site');
  const look = (before = new Map()) =>
    othersAreIn(site, [join(site, 'pages/a.html')], {
      since: Date.now(),
      before,
      wasMoved: async () => true,
    });
  if (isThere) await expect.poll(() => look()).toBe(true);
  else expect(await look()).toBe(false);
});

test.runIf(process.platform === 'linux')('a file manager that shows the folder isn’t an editor', async () => {
  const site = makeFolder({ 'a.html': '' });
  const home = makeFolder();
  // one process watches, another process of the same program saves
  const saving = `while kill -0 $$; do [ -e save ] && rm save && echo a > b; sleep .02; done`;
  startAside(
    `exec setsid sh -c '(${saving}) & exec "${process.execPath}" -e "fs.watch(process.argv[1])" "${site}"'`,
    home,
  );
  const before = await writtenSoFar();
  const isThere = (moved = false) =>
    othersAreIn(site, [], { since: Date.now(), before, wasMoved: async () => moved });
  await expect.poll(() => isThere(true)).toBe(true);
  expect(await isThere()).toBe(!countsWrittenBytes(site)); // Linux doesn't count what is written to a disk in memory
  writeFileSync(join(home, 'save'), '');
  await expect.poll(() => isThere()).toBe(true);
});

test.runIf(process.platform === 'linux')(
  'an editor counts that has saved its file, also when it has been closed meanwhile',
  async () => {
    const home = makeFolder({ 'site/a.html': '', 'other/': '' });
    const [site, other] = [join(home, 'site'), join(home, 'other')];
    // like many editors, this one neither keeps the file open nor has the file's folder as its working folder
    const editor = 'setInterval(() => fs.existsSync("save") && fs.writeFileSync("site/a.html", "a"), 20)';
    const pid = startAside(`exec "${process.execPath}" -e '${editor}' site/a.html`, home);
    await expect.poll(async () => [...(await seePrograms(site)).keys()]).toContain(String(pid));
    const seen = await seePrograms(site);
    const [before, files] = [await writtenSoFar(), ['a.html', 'b.html'].map((name) => join(site, name))];
    expect([haveAnyEnded(site, [], seen), savedByEditors(files, seen, before)]).toEqual([false, []]);
    writeFileSync(join(home, 'save'), '');
    if (countsWrittenBytes(home))
      await expect.poll(() => savedByEditors(files, seen, before)).toEqual([files[0]]);
    process.kill(pid);
    await expect.poll(() => haveAnyEnded(site, [], seen)).toBe(true);
    expect(haveAnyEnded(other, [], seen)).toBe(false);
  },
);

test.runIf(process.platform === 'linux')(
  'a program is started with a file by its path or address',
  async () => {
    const home = makeFolder({ 'my site/a.html': '', 'b.html': '' });
    const idle = `exec "${process.execPath}" -e 'setInterval(() => {}, 1000)'`;
    startAside(`${idle} b.html "file://$PWD/my%20site/a.html"`, home);
    const [a, b, other] = ['my site/a.html', 'b.html', 'c.html'].map((name) => join(home, name)) as [
      string,
      string,
      string,
    ];
    await expect.poll(async () => [...(await startedWith([a, b, other])).keys()].sort()).toEqual([b, a]);
  },
);

test.runIf(process.platform === 'linux')(
  'what a synchronising client saves meanwhile is counted',
  async () => {
    const site = makeFolder({ 'a.html': '' });
    const home = makeFolder();
    const client =
      'fs.watch(process.argv[1]); setInterval(() => fs.existsSync("save") && fs.writeFileSync("b", process.env.PATH.padEnd(9000)), 20)';
    startAside(`exec "${process.execPath}" -e '${client}' "${site}"`, home);
    await expect
      .poll(() => othersAreIn(site, [], { since: 0, before: new Map(), wasMoved: async () => true }))
      .toBe(true);
    const before = await writtenSoFar();
    expect(await savedBeside(site, [], before)).toBe(0);
    writeFileSync(join(home, 'save'), '');
    if (countsWrittenBytes(home))
      await expect.poll(() => savedBeside(site, [], before)).toBeGreaterThan(9000);
  },
);

test.runIf(process.platform === 'linux')('what agents have left running is nobody else', async () => {
  const site = makeFolder();
  startAside('exec sleep 60', site, { [GROUP_MARK]: 'a' });
  expect(await othersAreIn(site, [], { since: Date.now(), before: new Map() })).toBe(false);
});

test.runIf(process.platform === 'linux')('a server counts once it writes', async () => {
  const site = makeFolder({ orders: '' });
  const server = `setInterval(() => fs.existsSync("visited") && fs.appendFileSync("orders", "one"), 20)`;
  startAside(`exec "${process.execPath}" -e '${server}' <orders`, site);
  const isThere = async (wait = 0) => {
    const before = await writtenSoFar();
    await new Promise((resolve) => setTimeout(resolve, wait));
    return othersAreIn(site, [], { since: Date.now(), before });
  };
  await expect.poll(() => isThere(200), { timeout: 20_000 }).toBe(false); // the server runs, but writes nothing
  writeFileSync(join(site, 'visited'), '');
  await expect.poll(() => isThere(200)).toBe(true);
});

test.runIf(process.platform === 'linux')(
  'a script that has started another program only to wait doesn’t count',
  async () => {
    const site = makeFolder();
    startAside('until [ -e go ]; do sleep .02; done; timeout 9 sleep 9', site);
    const before = await writtenSoFar();
    writeFileSync(join(site, 'go'), '');
    await expect.poll(() => programsIn(site)).toContain('timeout');
    expect(await othersAreIn(site, [], { since: Date.now(), before })).toBe(false);
  },
);

/** Opens a file, maps it into memory and closes it. What the program then writes there reaches the file. */
const MAPPING = `
import ctypes, os, time
system = ctypes.CDLL(None)
file = os.open('stock', os.O_RDWR)
system.mmap(None, ctypes.c_size_t(4096), 3, 1, file, ctypes.c_long(0))
os.close(file)
time.sleep(60)`;

test.runIf(existsSync('/usr/bin/python3') && process.platform === 'linux')(
  'a file that a program has only in its memory is open too',
  async () => {
    const folder = makeFolder({ stock: 'a', free: 'b' });
    writeFileSync(join(folder, 'mapping.py'), MAPPING);
    startAside('exec /usr/bin/python3 mapping.py', folder);
    const files = ['stock', 'free'].map((name) => join(folder, name));
    await expect.poll(() => ownersWriters(files)).toEqual(new Map([[files[0], ['python3']]]));
  },
);

test.runIf(process.platform === 'linux')(
  'a file is open also when the system doesn’t say in which program',
  async () => {
    const folder = makeFolder({ orders: '', free: '' });
    const [orders, free] = ['orders', 'free'].map((name) => join(folder, name)) as [string, string];
    // `holdersOf` doesn't list this process, so the file seems to be open in an unknown program
    const open = openSync(orders, 'r+');
    onTestFinished(() => closeSync(open));
    expect(await holdersOf([orders])).toEqual(new Map());
    expect([await isOpenAnywhere(orders), await isOpenAnywhere(free)]).toEqual([true, false]);
  },
);

test.runIf(process.platform === 'linux')('a file is open also below a name that isn’t text', async () => {
  const home = makeFolder();
  startAside("mkdir $(printf '\\347'); exec sleep 60 3>>$(printf '\\347')/log", home);
  const log = join(home, '\udce7', 'log');
  await expect.poll(() => ownersWriters([log])).toEqual(new Map([[log, ['sleep']]]));
});

test.runIf(process.platform === 'linux')(
  'a file is open also if its program keeps only a lock open',
  async () => {
    const home = makeFolder({ book: '', Inbox: '' });
    const [book, inbox] = ['book', 'Inbox'].map((name) => join(home, name)) as [string, string];
    startAside('exec sleep 60 3>book.LCK 4>Inbox.msf', home);
    const writers = new Map([book, inbox].map((file) => [file, ['sleep']]));
    await expect.poll(() => ownersWriters([book, inbox])).toEqual(writers);
    rmSync(`${book}.LCK`);
    expect((await ownersWriters([book])).size).toBe(1);
  },
);

test.runIf(process.platform === 'linux')('a mounted disk image is in use', async ({ skip }) => {
  const folder = makeFolder({ 'safe.img': 'a'.repeat(4096), free: '' });
  const [safe, free] = ['safe.img', 'free'].map((name) => join(folder, name)) as [string, string];
  let disk = '';
  try {
    disk = execFileSync('losetup', ['--find', '--show', safe], { encoding: 'utf8', stdio: 'pipe' }).trim();
  } catch {
    skip('this account may not use disk images');
  }
  onTestFinished(() => void execFileSync('losetup', ['--detach', disk]));
  expect(await ownersWriters([safe, free])).toEqual(new Map([[safe, [basename(disk)]]]));
  rmSync(safe);
  expect(await ownersWriters([safe])).toEqual(new Map());
  expect((await writersOfDeleted([safe])).size).toBe(1);
});
