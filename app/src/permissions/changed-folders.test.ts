import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { foldersChangedBy, foldersChangedIn, mayFollowSettings } from './changed-folders.ts';
import { makeComputer } from './test-computer.ts';

const onUnix = test.skipIf(process.platform === 'win32');

onUnix.each([
  ['cd ../Accounts && ./tidy', 'Accounts Shop'],
  [`cd ../Acc*/2025 && python3 -c "mailbox.mbox('a').remove(1)"`, 'Accounts/2025 Shop'],
  ['(cd sub && make); (cd ../Accounts; python3 tidy.py)', 'Accounts Shop Shop/sub'],
  ['pushd ../Accounts; npm test; popd', 'Accounts Shop'],
  ['git -C ../Accounts reset --hard', 'Accounts Shop'],
  ['git worktree remove --force ../Accounts', 'Accounts Shop'],
  ['make -C../Accounts', 'Accounts Shop'],
  ["bash -lc 'cd ../Accounts && make'", 'Accounts Shop'],
  ['npm --prefix=../Accounts run build', 'Accounts Shop'],
  ['rm -rf ../Accounts/2025', 'Accounts/2025 Shop'],
  ['rm ../Accounts/*.csv', 'Accounts Shop'],
  ["sed -i 's/a/b/' ../Accounts/list.csv", 'Accounts Shop'],
  ["find ../Accounts -name '*.csv' | xargs -0 rm", 'Accounts Shop'],
  ['cp -r ../Photos/a.jpg ../Accounts/', 'Accounts Shop'],
  ['mv ../Photos/a.jpg .', 'Photos Shop'],
  ['rsync -a --delete ../Photos/ ../Accounts --exclude tmp', 'Accounts Shop'],
  ['rsync -a --remove-source-files ../Photos/ ./in/', 'Photos Shop'],
  ['rclone sync ../Photos ../Accounts --exclude tmp', 'Accounts Shop'],
  ['unison ../Photos ../Accounts -batch', 'Accounts Photos Shop'],
  ['echo paid >> ../Accounts/list.csv', 'Accounts'],
  ['sqlite3 ../Accounts/list.csv "delete from orders"', 'Accounts Shop'],
  ['gzip ../Accounts/list.csv', 'Accounts Shop'],
  ['echo paid >> linked.csv', 'Accounts Shop'],
  ['rm -r "$PWD/../Accounts/2025"', 'Accounts/2025 Shop'],
  ['old=../Accounts; rm -r "$old/2025"', 'Accounts Shop'],
  ['old=../Accounts; cd $old && ./tidy', 'Accounts Shop'],
  ['old="${1:-../Accounts}"; rm -r "$old/2025"', 'Accounts Shop'],
  [': "${old:=../Accounts}"; rm -r "$old/2025"', 'Accounts Shop'],
  ['rm -r "${1:-$HOME/Accounts}/${year-2025}"', 'Accounts/2025 Shop'],
  ['cd "$(dirname ../Accounts/x)" && rm -rf 2025', 'Accounts Shop'],
  ['for each in ../Accounts ../Photos; do rm -r "$each"/2025; done', 'Accounts Photos Shop'],
  ['for each in ../Accounts/*.csv; do echo paid >> "$each"; done', 'Accounts Shop'],
  ['for year in $(seq 2020 2026); do rm ../Accounts/$year/a; done', 'Accounts/2025 Shop'],
  ['find ../Accounts -type f | while read -r file; do rm "$file"; done', 'Accounts Shop'],
  ['fdupes -rdN ../Photos', 'Photos Shop'],
  ['python3 fix.py ../Accounts/list.csv', 'Accounts Shop'],
  ['find ../Accounts -type f | xargs python3 fix.py', 'Accounts Shop'],
  ['for each in ../Accounts/*.csv; do ./fix.sh "$each"; done', 'Accounts Shop'],
  ["cat > fix.py <<'END'\nopen('../Accounts/list.csv', 'w')\nEND\npython3 fix.py", 'Accounts Shop'],
  [`python3 -c "(Path.home() / 'Accounts/2025/a').unlink()"`, 'Accounts Shop'],
  [
    "python3 - <<'END'\nhome = Path.home()\nos.remove(os.path.join(home, 'Accounts', 'a'))\nEND",
    'Accounts Shop',
  ],
  ["cd && sed -i 's/a/b/' Accounts/list.csv", 'Accounts Shop'],
  ['for each in Accounts Photos; do rm ~/$each/2025; done', 'Accounts Accounts/2025 Photos Shop'],
  [`python3 -c "import shutil; shutil.rmtree('../Accounts/2025')"`, 'Accounts/2025 Shop'],
  ["python3 - <<'END'\nyear = 2025\nopen(f'../Accounts/{year}.csv', 'w')\nEND", 'Accounts Shop'],
])('%s', (command, folders) => {
  const { at } = ownersFolders();
  const found = foldersChangedBy(command, at('Shop')).map((folder) => relative(at(''), folder));
  expect(found.sort().join(' ')).toBe(folders);
});

onUnix.each([
  'ls -la ../Photos 2>&1',
  'cd ../Photos && ls 2>/dev/null | wc -l',
  'git -C ../Photos log --oneline',
  'timeout 20 grep -r x ../Photos | sort',
  "bash -c 'cd ../Photos; cat a.jpg'",
  "cd ../Photos && sed -n '1,20p' a.jpg",
  'find ../Photos -name a.jpg -exec grep -l x {} +',
])('only reads: %s', (command) => {
  expect(foldersChangedBy(command, ownersFolders().at('Shop'))).toEqual([]);
});

onUnix('a command for a repository changes all of it, also the commits that lie elsewhere', () => {
  const { at, file } = ownersFolders();
  for (const [tree, commits] of [
    ['Site', '../Main/.git/worktrees/site'],
    ['Main/lib', '../.git/modules/lib'],
  ] as const) {
    file(`${tree}/pages/a`);
    file(`${tree}/.git`, `gitdir: ${commits}\n`);
    file(`${join(tree, commits)}/HEAD`);
    if (tree === 'Site') file(`${join(tree, commits)}/commondir`, '../..\n');
    const changedBy = (command: string) =>
      foldersChangedBy(command, at(`${tree}/pages`)).map((folder) => relative(at(''), folder));
    const holder = tree === 'Site' ? 'Main/.git' : 'Main/.git/modules/lib';
    expect(changedBy('git stash && git gc')).toEqual([`${tree}/pages`, tree, holder]);
    expect(changedBy('git status; make')).toEqual([`${tree}/pages`]);
  }
});

onUnix.each([
  ['git add -A && git commit -m Colours', '.git/hooks/post-commit', true],
  ['git push', '.husky/pre-push', true],
  ['git push live main', '../live.git/hooks/post-receive', true],
  ['git status', '.git/hooks/post-commit', false],
])('"%s" also changes the folder that its hook changes: %s', (command, hook, runsIt) => {
  const { at, file } = ownersFolders();
  for (const name of ['HEAD', 'objects/a', 'refs/a']) file(`Shop/.git/${name}`);
  file('Shop/.git/config', '[remote "live"]\n\turl = ../live.git\n');
  file(`Shop/${hook}`, `#!/bin/sh\ngit --work-tree=${at('Accounts')} checkout -f main\n`);
  const found = foldersChangedIn({ kind: 'run_command', agent_id: 'maya', command, cwd: at('Shop') });
  expect(found.includes(at('Accounts'))).toBe(runsIt);
});

onUnix('the folder around those of all customers is changed too, if a command names a file in each', () => {
  const { at, file } = ownersFolders();
  for (let customer = 1; customer < 8; customer++) file(`Customers/${customer}/letter`);
  expect(foldersChangedBy('sed -i s/a/b/ ../Customers/*/letter', at('Shop'))).toContain(at('Customers'));
});

onUnix('a script that speaks of the home folder may change each folder there that it names', () => {
  const { at, file } = ownersFolders();
  file('Shop/tidy.py', "for f in (Path.home() / 'Photos').iterdir(): f.unlink()");
  const request = { kind: 'run_command', agent_id: 'maya', command: 'python3 tidy.py', cwd: at('Shop') };
  expect(foldersChangedIn(request)).toEqual([at('Shop'), at('Photos')]);
});

onUnix.each([
  ['python3 fix.py', "open('../Accounts/list.csv', 'w')", 'Accounts'],
  ['python3 fix.py', "import os\nopen(os.path.join(base, '..', 'Accounts', 'a'), 'w')", 'Accounts'],
  [
    'python3 fix.py',
    "import os\n(Path(__file__).parent.parent / 'Accounts' / f'{year}').unlink()",
    'Accounts',
  ],
  ['node fix.js', "fs.writeFileSync('../Accounts/2025/a', text)", 'Accounts/2025'],
  ['php fix.php', "<?php file_put_contents(dirname(__DIR__) . '/Accounts/a', $text);", 'Accounts'],
  ['npm run fix', "fs.writeFileSync(join(__dirname, '../Accounts/a'), text)", 'Accounts'],
  ['python3 fix.py', "import os\nopen('HOME/Accounts/a', 'w')", 'Accounts'],
  ['node fix.js', "fs.writeFileSync(join(__dirname, '../sub/a'), read('../Shop.txt'))", ''],
  ['python3 fix.py', "import os\nprint(open('../Accounts/list.csv').read())", ''],
])('%s with the code %s also changes: %s', (command, code, folder) => {
  const { at, file } = ownersFolders();
  file('Shop.txt');
  file('Shop/package.json', '{ "scripts": { "fix": "node fix.js" } }');
  for (const name of ['fix.py', 'fix.js', 'fix.php']) file(`Shop/${name}`, code.replace('HOME', at('')));
  const found = foldersChangedIn({ kind: 'run_command', agent_id: 'maya', command, cwd: at('Shop') });
  expect(found).toEqual([at('Shop'), ...(folder ? [at(folder)] : [])]);
});

onUnix('code also changes a hidden folder that it names by the parts of its path', () => {
  const { at, file } = ownersFolders();
  file('.config/photos/list.db');
  for (const code of [
    `python3 -c "(Path.home() / '.config' / 'photos' / 'list.db').unlink()"`,
    `python3 -c "home = Path.home(); [p.unlink() for p in (home / '.config/photos').glob('*')]"`,
    `node -e "fs.rmSync(os.homedir() + '/.config/photos', { recursive: true })"`,
  ])
    expect(foldersChangedBy(code, at('Shop')), code).toEqual([at('Shop'), at('.config/photos')]);
});

onUnix('a command that searches the home folder may change all folders there', () => {
  const { at } = ownersFolders();
  const all = expect.arrayContaining([at('Photos'), at('Accounts')]);
  for (const command of [
    'find ~ -name "*.jpg" -exec mogrify {} +',
    'cd; for f in */*.jpg; do mogrify $f; done',
  ])
    expect(foldersChangedBy(command, at('Shop')), command).toEqual(all);
  expect(foldersChangedBy('cp a ~', at('Shop'))).not.toContain(at('Photos'));
});

onUnix.each([
  ['tar xzf backup.tgz', true],
  ['unzip -o Accounts/all.zip', true],
  ['python3 -c "import shutil; shutil.unpack_archive(\'a.zip\')"', true],
  ['cp -r /tmp/unpacked/. .', true],
  ['rsync -a /tmp/unpacked/ ~/', true],
  ["grep -rl Accounts ~ --include='*.txt' | xargs sed -i s/a/b/", true],
  ["find . -name '*.txt' | while read -r f; do sed -i s/a/b/ $f; done", true],
  ['sed -i s/a/b/ **/*.txt', true],
  ["python3 -c \"[p.unlink() for p in Path('.').rglob('a*')]\"", true],
  ['python3 resize.py Photos', true],
  ["awk -i inplace 'NR < 2' Photos/*.txt", true],
  ['cd Shop && tar xzf ../backup.tgz', false],
  ['tar czf all.tgz Accounts', false],
  ['ls ~; cd ~; cp /tmp/a .; mv /tmp/b ~', false],
  ['export PATH="$HOME/.local/bin:$PATH"; python3 ./tool.py > ./list', false],
  ['python3 resize.py Accounts/a.jpg', false],
])('in the home folder, "%s" may change the photos: %s', (command, mayChange) => {
  const { at } = ownersFolders();
  expect(foldersChangedBy(command, at('')).includes(at('Photos'))).toBe(mayChange);
});

onUnix('what a program only reads need not be saved', () => {
  const { at } = ownersFolders();
  const command = `pdftotext ../Photos/a.jpg && cp ../Photos/a.jpg . && unzip ../Photos/a.jpg;
    python3 -c "print(len(open('../Photos/a.jpg').read()))"`;
  expect(foldersChangedBy(command, at('Shop'))).toEqual([at('Shop')]);
});

function ownersFolders() {
  const computer = makeComputer();
  for (const file of ['Shop/sub/a', 'Accounts/list.csv', 'Accounts/2025/a', 'Photos/a.jpg'])
    computer.file(file);
  computer.link('Shop/linked.csv', computer.at('Accounts/list.csv'));
  return computer;
}

test('a long script full of variables holds nothing up', () => {
  const { at, file } = ownersFolders();
  for (let count = 0; count < 300; count++) file(`Photos/${count}.jpg`);
  const names = Array.from({ length: 60 }, (_, count) => `PLACE_${count}`);
  const script = names.flatMap((name, count) => [
    `${name}="\${${name}:-../Photos}/$PLACE_${count - 1}"`,
    `mkdir -p "$${name}/new" && cp "$${name}/$1" "$PLACE_0/$${name}/"`,
  ]);
  file('Shop/deploy.sh', script.join('\n'));
  const began = performance.now();
  expect(foldersChangedIn({ command: './deploy.sh', cwd: at('Shop') } as PolicyRequest)).toContain(
    at('Photos'),
  );
  expect(performance.now() - began).toBeLessThan(2000);
});

test('only a command that may run code follows the settings of its folder', () => {
  for (const command of [
    'ls | grep a',
    'sed -i s/3/4/ prices; mv a b',
    'sudo chmod 600 .env',
    'echo red > main.css',
  ])
    expect(mayFollowSettings(command), command).toBe(false);
  for (const command of [
    'php migrate.php',
    'cd bin && ./migrate',
    'env A=1 npm test',
    'find . -name "*.py" -exec python3 {} +',
  ])
    expect(mayFollowSettings(command), command).toBe(true);
});
