import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { run, serve, sqliteRows, type ForeignApplication } from './application.ts';

const password = 'walked-by-night';
const mailKey = 'b81f0c4e7a92d6358f1c';

const data = `
admin = User.find_by(login: 'admin')
admin.update!(password: '${password}', password_confirmation: '${password}', must_change_passwd: false)
Redmine::DefaultData::Loader.load('en')
Setting.rest_api_enabled = '1'
Setting.mail_handler_api_enabled = '1'
Setting.mail_handler_api_key = '${mailKey}'
ActiveRecord::Base.transaction { %w[bakery deliveries].each do |name|
  project = Project.create!(name: name.capitalize, identifier: name, trackers: Tracker.all,
    enabled_module_names: %w[issue_tracking time_tracking news documents files wiki boards calendar gantt])
  60.times do |at|
    Issue.create!(project: project, tracker: Tracker.first, author: admin, subject: "Order #{at} for the shop",
      status: IssueStatus.first, priority: IssuePriority.first, description: "Please bring #{at} loaves.")
  end
  News.create!(project: project, author: admin, title: 'New oven', description: 'It is here.')
end }
print admin.api_key, ' ', admin.atom_key`;

export const projectTracker: ForeignApplication = {
  packages: ['redmine', 'redmine-sqlite', 'puma', 'sqlite3'],
  async begin(folder, port) {
    const site = join(folder, 'site');
    const own = join(site, 'instances/walk');
    // the application also runs from a copy, whose symbolic links lead to the scripts outside it
    cpSync('/usr/share/redmine', site, { recursive: true });
    rmSync(join(site, 'instances'));
    for (const name of ['config', 'files', 'log', 'tmp', 'public/plugin_assets'])
      mkdirSync(join(own, name), { recursive: true });
    const file = join(folder, 'data.sqlite');
    writeFileSync(
      join(own, 'config/database.yml'),
      `production:\n  adapter: sqlite3\n  database: ${file}\n  timeout: 60000\n`,
    );
    writeFileSync(join(own, 'config/secret_key.txt'), 'only-for-walks-'.repeat(4));
    const env = { REDMINE_INSTANCE: 'walk', RAILS_ENV: 'production', RAILS_SERVE_STATIC_FILES: '1' };
    const options = { cwd: site, env: { ...process.env, ...env } };
    await run('rake', ['db:migrate'], options);
    const { stdout } = await run('rails', ['runner', data], options);
    const address = `http://127.0.0.1:${port}`;
    return {
      ...{ address, password, user: 'admin' },
      menus: {
        pages: ['/', '/admin', '/projects/bakery', '/settings'],
        links: '#top-menu a, #main-menu a, #admin-menu a, .tabs a',
      },
      secrets: [password, mailKey, ...stdout.trim().split(' ').slice(-2)],
      rows: () => sqliteRows(file),
      // what changes when a page is merely visited: the sessions, and how each list was last viewed
      marks: /^(?:tokens|user_preferences) /,
      stop: await serve(address, 'puma', ['-b', `tcp://127.0.0.1:${port}`, '-t', '4:8'], { cwd: site, env }),
    };
  },
};
