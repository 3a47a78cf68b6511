import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { run, serve, sqliteRows, type ForeignApplication } from './application.ts';

const password = 'walked-by-night';

const settings = (folder: string, port: number) => `
Set($rtname, 'bakery');
Set($Organization, 'bakery.example');
Set($WebDomain, '127.0.0.1');
Set($WebPort, ${port});
Set($WebPath, '');
Set($WebBaseURL, 'http://127.0.0.1:${port}');
Set($DatabaseType, 'SQLite');
Set($DatabaseName, '${folder}/data.sqlite');
Set($DatabaseUser, ''); Set($DatabasePassword, ''); Set($DatabaseHost, ''); Set($DatabasePort, '');
Set($MailCommand, 'testfile');
Set($LogToSyslog, undef); Set($LogToSTDERR, 'error'); Set($LogToFile, undef);
Set($MasonDataDir, '${folder}/pages');
1;`;

const data = `
use lib '/usr/share/request-tracker5/lib';
use RT; RT::LoadConfig(); RT::Init();
my $system = RT->SystemUser;
my $root = RT::User->new($system); $root->Load('root'); $root->SetPassword('${password}');
my @queues = ('General', 'Kitchen', 'Deliveries', 'Till');
RT::Queue->new($system)->Create(Name => $_, Description => "$_ of the bakery") for @queues[1 .. 3];
RT::User->new($system)->Create(Name => $_, EmailAddress => "$_\\@bakery.example", Privileged => 1)
  for ('dana', 'omar', 'noa');
my $me = RT::CurrentUser->new($system); $me->Load('root');
for my $at (1 .. 60) {
  my ($id, undef, $why) = RT::Ticket->new($me)->Create(
    Queue => $queues[$at % 4], Subject => "Order $at for the corner shop", Requestor => 'dana\\@bakery.example',
    Owner => $at % 3 ? 'root' : 'Nobody',
    MIMEObj => MIME::Entity->build(Type => 'text/plain', Data => ["Please bring $at loaves.\\n"]));
  die $why unless $id;
}
print $root->GenerateAuthToken;`;

export const requestTracker: ForeignApplication = {
  packages: ['request-tracker5', 'rt5-standalone', 'rt5-db-sqlite', 'sqlite3'],
  async begin(folder, port) {
    const env = { RT_SITE_CONFIG: join(folder, 'site.pm'), RT_SITE_CONFIG_DIR: join(folder, 'none') };
    for (const name of ['pages', 'none']) mkdirSync(join(folder, name));
    writeFileSync(env.RT_SITE_CONFIG, settings(folder, port));
    const options = { cwd: folder, env: { ...process.env, ...env } };
    await run('rt-setup-database-5', ['--action', 'init', '--skip-create'], options);
    const { stdout: token } = await run('perl', ['-e', data], options);
    const address = `http://127.0.0.1:${port}`;
    const server = '/usr/share/request-tracker5/libexec/rt-server';
    return {
      ...{ address, password, user: 'root' },
      menus: { pages: ['/', '/Admin/', '/Ticket/Display.html?id=1'], links: '#app-nav a, #page-menu a' },
      secrets: [password, token.trim()].filter(Boolean),
      rows: () => sqliteRows(join(folder, 'data.sqlite')),
      marks: /^sessions |^Attributes .*'RecentlyViewedTickets'/,
      stop: await serve(address, server, ['--port', String(port), '--max-workers', '4'], {
        cwd: folder,
        env,
      }),
    };
  },
};
