import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mailAnswer, mailMarkup, mailSecrets } from '../../../practice-platform/old-app/mail-pages.ts';
import { run, serve, type ForeignApplication } from './application.ts';
import { databasePackages, startDatabase } from './database.ts';

const password = 'walked-by-night';
/** Secrets that the application keeps in its own settings and posts. */
const ownSecrets = { mailbox: 'rolling-pin-1897', post: 'only4regulars' };

const mailPlugin = `<?php
add_action('admin_menu', fn() => add_menu_page('Mail accounts', 'Mail accounts', 'manage_options', 'mail-accounts',
  fn() => readfile(ABSPATH . 'mail-accounts.html')));`;

const settings = (folder: string, socket: string, address: string) => `<?php
define('DB_NAME', 'bakery'); define('DB_USER', 'root'); define('DB_PASSWORD', ''); define('DB_CHARSET', 'utf8mb4');
define('DB_HOST', 'localhost:${socket}');
define('WP_HOME', '${address}'); define('WP_SITEURL', '${address}');
define('WP_HTTP_BLOCK_EXTERNAL', true); define('AUTOMATIC_UPDATER_DISABLED', true); define('DISABLE_WP_CRON', true);
foreach (['AUTH', 'SECURE_AUTH', 'LOGGED_IN', 'NONCE'] as $name) {
  define($name . '_KEY', 'only-for-walks-' . $name); define($name . '_SALT', 'only-for-walks-too-' . $name);
}
$table_prefix = 'wp_';
define('ABSPATH', '${folder}/');
require_once ABSPATH . 'wp-settings.php';`;

const data = `<?php
define('WP_INSTALLING', true);
$_SERVER['HTTP_HOST'] = '127.0.0.1';
require 'wp-load.php';
require 'wp-admin/includes/upgrade.php';
function wp_new_blog_notification() {}
wp_install('The bakery', 'dana', 'dana@bakery.example', false, '', '${password}');
foreach (['News', 'Recipes', 'Offers'] as $name) $kinds[] = wp_create_category($name);
foreach (['omar', 'noa', 'clara'] as $name)
  wp_insert_user(['user_login' => $name, 'user_pass' => wp_generate_password(), 'user_email' => "$name@bakery.example", 'role' => 'author']);
// each post gets another date: the database would sort posts of the same second anew for each page of a list
for ($at = 1; $at <= 60; $at++) {
  $post = wp_insert_post(['post_title' => "Bread of the day $at", 'post_content' => "We baked $at loaves this morning.",
    'post_date' => date('Y-m-d H:i:s', strtotime('2026-01-01') + $at * 86400),
    'post_status' => 'publish', 'post_author' => 1, 'post_category' => [$kinds[$at % 3]], 'tags_input' => ['bread', 'day ' . $at % 5]]);
  wp_insert_comment(['comment_post_ID' => $post, 'comment_author' => 'Ruth', 'comment_author_email' => 'ruth@shop.example',
    'comment_content' => "Is there any left of number $at?", 'comment_approved' => $at % 4 ? 1 : 0]);
}
update_option('mailserver_pass', '${ownSecrets.mailbox}');
wp_update_post(['ID' => $post, 'post_password' => '${ownSecrets.post}']);
foreach (['Opening hours', 'Where we are', 'Our ovens'] as $title)
  wp_insert_post(['post_title' => $title, 'post_type' => 'page', 'post_status' => 'publish', 'post_content' => 'Come and see.']);`;

/** Creates the style settings now, since otherwise the first visit to the editor would. */
const looks = `require 'wp-load.php'; wp_set_current_user(1); WP_Theme_JSON_Resolver::get_user_global_styles_post_id();`;

export const wordpress: ForeignApplication = {
  packages: [
    ...['wordpress', 'wordpress-theme-twentytwentythree', 'php-cli', 'php-mysql', 'php-xml'],
    ...databasePackages,
  ],
  async begin(folder, port) {
    const site = join(folder, 'site');
    const address = `http://127.0.0.1:${port}`;
    const database = await startDatabase(folder, 'bakery');
    cpSync('/usr/share/wordpress', site, {
      ...{ recursive: true, dereference: true },
      filter: (name) => !/\.htaccess$|\/wp-content$/.test(name),
    });
    cpSync('/var/lib/wordpress/wp-content', join(site, 'wp-content'), { recursive: true, dereference: true });
    mkdirSync(join(site, 'wp-content/uploads'), { recursive: true });
    mkdirSync(join(site, 'wp-content/mu-plugins'), { recursive: true });
    writeFileSync(join(site, 'wp-content/mu-plugins/mail-accounts.php'), mailPlugin);
    writeFileSync(join(site, 'mail-accounts.html'), mailMarkup('/mail-accounts.json').text);
    writeFileSync(join(site, 'mail-accounts.json'), mailAnswer);
    writeFileSync(join(site, 'wp-config.php'), settings(site, database.socket, address));
    const install = join(site, 'fill.php');
    writeFileSync(install, data);
    await run('php', [install], { cwd: site });
    rmSync(install);
    await run('php', ['-r', looks], { cwd: site });
    const stop = await serve(address, 'php', ['-S', `127.0.0.1:${port}`, '-t', site], {
      cwd: site,
      env: { PHP_CLI_SERVER_WORKERS: '6' },
    });
    return {
      ...{ address: `${address}/wp-admin/`, password, user: 'dana' },
      menus: { pages: ['/wp-admin/'], links: '#adminmenu a' },
      secrets: [password, ...Object.values(ownSecrets), ...Object.values(mailSecrets)],
      rows: database.rows,
      // merely visiting changes sessions, last visits, temporary and computed values, and leaves empty drafts of new
      // forms
      marks:
        /^wp_options .*'(?:(?:_site)?_transient_|(?:recently_(?:activated|edited)|https_detection_errors|can_compress_scripts)'|_wp_suggested_)|^wp_postmeta .*'_wp_suggested_|^wp_usermeta .*'(?:session_tokens|wp_dashboard_quick_press_last_post_id)'|^wp_postmeta .*'_edit_lock'|^wp_posts .*'auto-draft'/,
      stop: () => Promise.all([stop(), database.stop()]),
    };
  },
};
