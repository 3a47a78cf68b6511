// Which folder may import which; `npm test` checks every module. Unit tests stand beside their module and follow the
// same order, but may also use the practice platform and Node.

const sideBySide = 'local-actions|runs|connections|screen-bridges|pages|updates|switching';

/** The folders of the main process, lowest first. A folder may import those before it, never those after it. */
const mainProcess = [
  'shared',
  'foundation',
  'settings',
  'platform',
  'permissions',
  'owner-files',
  'video',
  sideBySide,
  'session',
  'windows',
  'channels',
  'main.ts',
  'launch.ts',
];
const renderer = ['shared', 'words|look', 'controls', '(?!shared/|words/|look/|controls/)[^/]+'];
const wings = ['ground', 'chat', 'panels', 'frame'];

const app = '^app/src';
const screens = `${app}/renderer/screens`;
const webScreens = `${app}/renderer/web-screens`;
const unitTest = '[.]test[.]tsx?$';

const upwards = (folder, rooms) =>
  rooms.slice(0, -1).map((room, index) => ({
    name: `${room.replaceAll('|', ', ')} may not use a room above it`,
    from: { path: `${folder}/(${room})/` },
    to: { path: `${folder}/(${rooms.slice(index + 1).join('|')})(/|$)` },
  }));

const rules = [
  { name: 'imports may not form a circle', from: {}, to: { circular: true } },
  ...upwards(app, mainProcess),
  ...upwards(`${app}/renderer`, renderer),
  ...upwards(`${app}/renderer/main-window`, wings),
  {
    name: 'the owner’s files are reached through foundation/exact-names.ts, which knows names that are no text',
    from: { path: `${app}/owner-files/`, pathNot: `${unitTest}|/(git|work-brief|work-places)[.]ts$` },
    to: { path: '^(node:)?fs(/promises)?$', dependencyTypesNot: ['type-only'] },
  },
  {
    name: 'rooms of one floor do not use each other',
    from: { path: `${app}/(${sideBySide})/` },
    to: { path: `${app}/(${sideBySide})/`, pathNot: `${app}/$1/` },
  },
  {
    name: 'the shell may be used from platform on',
    from: { path: `${app}/(shared|foundation|settings)/`, pathNot: unitTest },
    to: { path: `${app}/shell/` },
  },
  {
    name: 'the shell uses only shared and foundation',
    from: { path: `${app}/shell/` },
    to: { path: `${app}/(?!shell/|shared/|foundation/)` },
  },
  {
    name: 'the loader uses only shared, foundation, and the lock and the folders of the shell',
    from: { path: `${app}/loader/`, pathNot: unitTest },
    to: { path: `${app}/(?!loader/|shared/|foundation/|shell/(instance-lock|folders)[.]ts)|node_modules` },
  },
  {
    name: 'no payload holds the loader’s start',
    from: { path: `${app}/(?!loader/)`, pathNot: unitTest },
    to: { path: `${app}/loader/(start-)?loader[.]ts` },
  },
  {
    name: 'only updates/ uses the loader',
    from: { path: `${app}/(?!loader/|updates/)`, pathNot: unitTest },
    to: { path: `${app}/loader/` },
  },
  {
    name: 'rooms use the shell through shell/index.ts',
    from: { path: `${app}/(?!shell/|loader/|launch[.]ts)`, pathNot: unitTest },
    to: { path: `${app}/shell/(?!index[.]ts)` },
  },
  {
    name: 'only the shell knows D-Bus, X11 and the keyring',
    from: { path: '^app/', pathNot: `${app}/shell/` },
    to: { path: 'node_modules/(@jellybrick/dbus-next|x11|@napi-rs/keyring)/' },
  },
  {
    name: 'a page knows the main process only through its bridge',
    from: { path: `${app}/renderer/` },
    to: { path: `${app}/(?!renderer/|shared/)` },
  },
  {
    name: 'the main process and the shared tables use no code of pages',
    from: { path: `${app}/(?!renderer/)` },
    to: { path: `${app}/renderer/`, pathNot: '/words/window/(en|he)[.]json$' },
  },
  {
    name: 'pages and the shared tables run without Node',
    from: { path: `${app}/(renderer|shared)/`, pathNot: unitTest },
    to: { dependencyTypes: ['core'] },
  },
  {
    name: 'a feature of the window is used through its index.ts',
    from: { path: `${app}/renderer/main-window/([^/]+/[^/]+|[^/]+$)` },
    to: {
      path: `${app}/renderer/main-window/[^/]+/[^/]+/(?!index[.]ts)`,
      pathNot: `${app}/renderer/main-window/$1/`,
    },
  },
  {
    name: 'no other page, and no screen, uses the main window',
    from: { path: `${app}/renderer/(?!main-window/)` },
    to: { path: `${app}/renderer/main-window/` },
  },
  {
    name: 'the host of the screens knows no kit, no screen and not the registry',
    from: { path: `${screens}/host/` },
    to: { path: `${screens}/(?!host/|(names|site-pages)[.]ts)` },
  },
  {
    name: 'a kit knows only itself and the host',
    from: { path: `${screens}/kits/([^/]+)/` },
    to: { path: `${screens}/(?!host/|(names|site-pages)[.]ts)`, pathNot: `${screens}/kits/$1/` },
  },
  {
    name: 'a screen imports no other: what two need is a folder of kits/',
    from: { path: `${screens}/(?!host/|kits/)([^/]+)/` },
    to: { path: `${screens}/(?!host/|kits/|(names|site-pages)[.]ts)`, pathNot: `${screens}/$1/` },
  },
  {
    name: 'the window reaches a screen only through its row in the registry',
    from: { path: `${app}/renderer/main-window/` },
    to: { path: `${screens}/(?!host/|registry[.]ts|(names|site-pages)[.]ts)` },
  },
  {
    name: 'only the web screens know React',
    from: { path: '^app/', pathNot: `${webScreens}/` },
    to: { path: 'node_modules/(react|react-dom|react-router)/' },
  },
  {
    name: 'only the graph canvas knows the library under it',
    from: { path: '^app/', pathNot: `${webScreens}/kit/graph/` },
    to: { path: 'node_modules/@xyflow/' },
  },
  {
    name: 'a web screen is reached by import() alone',
    from: { path: '^app/', pathNot: `${webScreens}/` },
    to: { path: `${webScreens}/`, dynamic: false },
  },
  ...upwards(webScreens, ['runtime', 'kit', 'host|messages', '(?!runtime/|kit/|host/|messages/)[^/]+']),
  {
    name: 'a web screen shows a part of another by import() alone',
    from: { path: `${webScreens}/(?!runtime/|kit/|host/|messages/)([^/]+)/` },
    to: {
      path: `${webScreens}/(?!runtime/|kit/|host/|messages/|copy/)`,
      pathNot: `${webScreens}/$1/`,
      dynamic: false,
    },
  },
  {
    name: 'a web screen knows only the host of the other screens',
    from: { path: `${webScreens}/` },
    to: { path: `${screens}/(?!host/|(names|site-pages)[.]ts)` },
  },
  {
    name: 'the practice platform knows only the shared tables of the app',
    from: { path: '^practice-platform/', pathNot: unitTest },
    to: { path: '^(app/(?!src/shared/)|tests/|tools/)' },
  },
  {
    name: 'what the areas of the practice platform share knows none of them',
    from: { path: '^practice-platform/server/' },
    to: { path: '^practice-platform/(?!server/)' },
  },
  {
    name: 'what two areas of the tests use stands in tests/support',
    from: { path: '^tests/([^/]+)/' },
    to: { path: '^tests/(?!support/)', pathNot: '^tests/$1/' },
  },
  {
    name: 'the app knows neither its tests, nor its tools, nor the practice platform',
    from: { path: '^app/', pathNot: unitTest },
    to: { path: '^(tests|tools|practice-platform)/' },
  },
];

module.exports = {
  forbidden: rules.map((rule) => ({ severity: 'error', ...rule })),
  options: {
    doNotFollow: { path: 'node_modules' },
    tsPreCompilationDeps: true, // imports of types count too
    skipAnalysisNotInRules: true,
    tsConfig: { fileName: 'tsconfig.json' },
  },
};
