// Reads and writes the access lists and the tags (extended attributes) of files on Linux. Node has no call for them, so
// Perl does it, which nearly every Linux has.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { onDisk } from './exact-names.ts';
import { linuxProgram } from './find-program.ts';

/** Maps the attributes' names to their values in hexadecimal. */
export type Attributes = Record<string, string>;

/** The number of the system call `setxattr`. Reading, listing and removing have that number plus 3, 6 and 9. */
const SET: Partial<Record<NodeJS.Architecture, number>> = {
  x64: 188,
  arm64: 5,
  arm: 226,
  ia32: 226,
  riscv64: 5,
  loong64: 5,
  ppc64: 209,
  s390x: 224,
};
export const setAttributeCall = SET[process.arch] ?? 0;

/** Perl functions that read and write attributes, except those that only the system may change. */
export const ATTRIBUTES = `
my $most = 65536;
my @lists = ('system.posix_acl_access', 'system.posix_acl_default');
my @others;
sub attributes {
  my ($set, $file) = @_;
  my $names = "\\0" x $most;
  my $length = $set ? syscall($set + 6, $file, $names, $most) : -1;
  my %found;
  for my $name ($length > 0 ? split /\\0/, substr $names, 0, $length : ()) {
    next if $name !~ /^user\\./ and !grep { $name eq $_ } @lists, @others;
    my $value = "\\0" x $most;
    my $size = syscall($set + 3, $file, $name, $value, $most);
    $found{$name} = substr $value, 0, $size if $size >= 0;
  }
  return \\%found;
}
sub equip {
  my ($set, $file, $wanted) = @_;
  return if !$set;
  my $mode = (stat $file)[2] & 07777;
  chmod $mode | 0200, $file;
  for my $name (@lists) { syscall($set + 9, $file, my $list = $name) if !$wanted->{$name}; }
  for my $name (keys %$wanted) {
    my ($key, $value) = ($name, $wanted->{$name});
    syscall($set + 0, $file, $key, $value, length $value, 0);
  }
  # the group's part of the mode is now the most that the list gives
  $mode = ($mode & ~070) | ((stat $file)[2] & 070) if $wanted->{$lists[0]};
  chmod $mode, $file;
}
`;

/** What a program may do beyond its account's rights. Only an administrator can give this, by `setcap`. */
export const CAPABILITIES = 'security.capability';

const READ = `${ATTRIBUTES}
@others = ('${CAPABILITIES}');
my $set = $ARGV[0];
while (my $line = <STDIN>) {
  chomp $line;
  my $found = attributes($set, pack 'H*', $line);
  print join(' ', $line, map { unpack('H*', $_), unpack('H*', $found->{$_}) } sort keys %$found), "\\n" if %$found;
}
`;
const WRITE = `${ATTRIBUTES}
my ($set, $file, %wanted) = ($ARGV[0], map { pack 'H*', $_ } @ARGV[1 .. $#ARGV]);
equip($set, $file, \\%wanted);
`;

export const ACCESS_LIST = 'system.posix_acl_access';
/** The attribute with the access list that new files in a folder get. */
export const INHERITED_LIST = 'system.posix_acl_default';
/** The numbers that stand for the kinds of entries in an access list. The entries are sorted by these numbers. */
const OF = { owner: 1, account: 2, group: 4, otherGroup: 8, most: 16, others: 32 };
const NOBODY = 0xffffffff;

/** Adds to the access list `present`: `accounts` get the rights of the file's owner, `groups` those of its group. */
export function listWith(
  { accounts, groups }: Record<'accounts' | 'groups', number[]>,
  mode: number,
  present = '',
): string {
  const bytes = Buffer.from(present, 'hex');
  const entries = new Map<string, [about: number, id: number, rights: number]>();
  const add = (about: number, id: number, rights: number) =>
    entries.set(`${about} ${id}`, [about, id, rights]);
  const [owners = 0, most = 0, others = 0] = [6, 3, 0].map((place) => (mode >> place) & 7);
  add(OF.owner, NOBODY, owners);
  add(OF.group, NOBODY, most);
  add(OF.others, NOBODY, others);
  for (let at = 4; at < bytes.length; at += 8) {
    const [about, rights] = [bytes.readUInt16LE(at), bytes.readUInt16LE(at + 2)];
    const isLimited = about === OF.account || about === OF.group || about === OF.otherGroup;
    add(about, bytes.readUInt32LE(at + 4), isLimited ? rights & most : rights);
  }
  const groupsRights = entries.get(`${OF.group} ${NOBODY}`)![2];
  for (const account of accounts) add(OF.account, account, owners);
  for (const group of groups) add(OF.otherGroup, group, groupsRights);
  add(OF.most, NOBODY, accounts.length ? most | owners : most);

  const list = Buffer.alloc(4 + entries.size * 8);
  list.writeUInt32LE(2);
  let at = 4;
  for (const [about, id, rights] of [...entries.values()].sort((a, b) => a[0] - b[0] || a[1] - b[1])) {
    list.writeUInt16LE(about, at);
    list.writeUInt16LE(rights, at + 2);
    list.writeUInt32LE(id, at + 4);
    at += 8;
  }
  return list.toString('hex');
}

/**
 * The mode with the rights that the file's own group really has. If the file has an access list, the system shows the
 * largest rights on that list in their place.
 */
export function modeWithout(list: string | undefined, mode: number): number {
  const bytes = Buffer.from(list ?? '', 'hex');
  for (let at = 4; at < bytes.length; at += 8)
    if (bytes.readUInt16LE(at) === OF.group) return mode & ~((~bytes.readUInt16LE(at + 2) << 3) & 0o070);
  return mode;
}

/** Without access lists and capabilities. */
export const tagsAmong = (attributes: Attributes = {}): Attributes =>
  Object.fromEntries(Object.entries(attributes).filter(([name]) => name.startsWith('user.')));

/** Whether all saved attributes are present. Additional tags are allowed, an additional access list isn't. */
export const holdsAttributes = (present: Attributes = {}, saved: Attributes = {}) =>
  Object.entries(saved).every(([name, value]) => present[name] === value) &&
  Object.keys(present).every((name) => name in saved || name.startsWith('user.'));

/**
 * Maps the paths of files and folders to their attributes, if they have any. Empty if attributes can't be read here.
 */
export async function attributesOf(paths: string[]): Promise<Map<string, Attributes>> {
  const byName = new Map(paths.map((path) => [inHex(path), path]));
  const found = new Map<string, Attributes>();
  for (const line of (await run(READ, [], [...byName.keys()].join('\n'))).split('\n').filter(Boolean)) {
    const [file = '', ...parts] = line.split(' ');
    const own: Attributes = {};
    for (let at = 0; at < parts.length; at += 2)
      own[Buffer.from(parts[at]!, 'hex').toString('latin1')] = parts[at + 1]!;
    found.set(byName.get(file)!, own);
  }
  return found;
}

export async function giveAttributes(path: string, wanted: Attributes) {
  const parts = Object.entries(wanted).flatMap(([name, value]) => [
    Buffer.from(name, 'latin1').toString('hex'),
    value,
  ]);
  await run(WRITE, [inHex(path), ...parts]);
}

/** The path in hexadecimal, since a program's arguments can't hold names that aren't UTF-8. */
export const inHex = (path: string) => Buffer.from(onDisk(path)).toString('hex');

export const systemsPerl = () => linuxProgram('perl');

async function run(script: string, values: string[], input = ''): Promise<string> {
  const perl = setAttributeCall && systemsPerl();
  if (!perl) return '';
  // an empty environment: a variable such as PERL5OPT could load code
  const child = spawn(perl, ['-e', script, String(setAttributeCall), ...values], { env: {} });
  child.on('error', () => {});
  child.stdin.on('error', () => {});
  child.stderr.resume();
  let said = '';
  child.stdout.setEncoding('latin1').on('data', (text: string) => (said += text));
  child.stdin.end(input);
  await once(child, 'close');
  return said;
}
