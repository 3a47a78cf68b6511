import { expect, test } from 'vitest';
import { hideEverywhere } from './known-secrets.ts';
import { evidence, namedIn, withoutSecrets } from './secrets.ts';

const secret = 'hunter2-rye';
const hidden = '[redacted]';

test('a secret that is named beside it is hidden, in data and however a text writes them', () => {
  const data = [
    { label: 'SMTP password', type: 'text', current: secret },
    { current: secret, order: 4, caption: 'Mot de passe' },
    { name: 'smtp_pass', value: [secret] },
    { fieldName: 'smtp_pass', currentValue: 'sunshine' },
    { member: { name: 'password', value: { string: secret } } },
    { header: 'Authorization', content: secret },
    { label: 'SMTP password', input: { type: 'text', props: { id: 7, value: secret } } },
    { label: 'SMTP password', current: [secret, 'no'], fields: [{ name: 'smtp_host', value: 'mail-1' }] },
    { setting: 'admin_pass', saved: 'Password2024!' },
    { setting: 'door_pass', saved: 482913 },
    { n: 'smtp_pass', v: secret },
    [
      ['smtp_host', 'mail-1'],
      ['smtp_pass', 'sunshine'],
    ],
    [[12, 'smtp_pass', secret, 'yes']],
  ];
  for (const one of data) {
    const given = JSON.stringify(one);
    const expected = given.replace(
      /\["hunter2-rye"\]|\{"string":"hunter2-rye"\}|"(?:hunter2-rye|sunshine|Password2024!)"|482913/,
      `"${hidden}"`,
    );
    expect(JSON.stringify(evidence('state', one))).toBe(expected);
    expect(JSON.stringify(withoutSecrets({ json: one }))).toBe(`{"json":${expected}}`);
  }
  const texts = [
    ['{"label":"SMTP password","type":"text","current":"', '"}'],
    ['{"fields":[{"current":"', '","label":"SMTP password"},{"current":"mail-12","label":"SMTP host"}]}'],
    ['{"label":"SMTP password","help":"At {least} 8","current":"', ''],
    ['[["smtp_host","mail-1"],["smtp_pass","', '"]]'],
    [
      '[{"label":"SMTP password","input":{"type":"text","value":"',
      '"},"rows":[{"name":"host","value":"mail-12"}]}]',
    ],
    ['{\\"label\\":\\"SMTP password\\",\\"current\\":\\"', '\\"}'],
    [
      '<li data-id="a12b34" data-row="{&quot;label&quot;:&quot;SMTP password&quot;,&quot;current&quot;:&quot;',
      '&quot;}">Tested yesterday</li>',
    ],
    ['<li data-label="SMTP password" data-current="', '" id="row-12">1</li>'],
    [
      '<member><name>password</name><value><string>',
      '</string></value></member><member><name>a</name><value>b1234-5</value></member>',
    ],
    [
      '<dict><key>host</key><string>mail-1</string><key>smtp password</key><string>',
      '</string><key>port-1</key><string>port-12</string></dict>',
    ],
    ['<setting name="db_password">', '</setting><setting name="db_host">mail-1</setting>'],
    ['<add key="DbPassword" value="', '" /><add key="DbHost" value="mail-12" />'],
    ['<tr><td>SMTP password</td><td><code>', '</code></td></tr><tr><td>Host</td><td>mail-12</td></tr>'],
    ['<tr><td>Password:</td><td>', '</td></tr><tr><td>Host:</td><td>mail-12</td></tr>'],
    ['<td class="l">Passwort:&nbsp;</td>\n<td>', '</td>'],
    ['<TR><TD><B>PASSWORD</B>&nbsp;</TD><TD><FONT>', '</FONT></TD></TR><TR><TD>mail-12</TD></TR>'],
    ['<tr><td>SMTP password</td><td>', '</td><td>mail-12-b</td></tr>'],
    ['<b>Password:</b> ', '<br>Host: mail-12'],
    ['<li><strong>Password</strong>: ', '</li>'],
    [
      "f.append('label', 'SMTP password'); f.append('current', '",
      "'); f.append('help', 'Choose 8 letters');",
    ],
    ["send('label=SMTP+password&current=", "&b=2'); n=draw('nav-12'); f=n.isOpen"],
    ['action=save&label=SMTP+password&current=', '&b=2'],
    ['options%5B0%5D%5Bname%5D=smtp_pass&options%5B0%5D%5Bvalue%5D=', '&options%5B1%5D%5Bvalue%5D=mail-12'],
    ['data=%7B%22label%22%3A%22SMTP+password%22%2C%22current%22%3A%22', '%22%7D&b=2'],
    [
      '--x\r\nContent-Disposition: form-data; name="label"\r\n\r\nSMTP password\r\n--x\r\nContent-Disposition: form-data; name="current"\r\n\r\n',
      '\r\n--x--',
    ],
    [
      'env:\n  - name: SMTP_HOST\n    value: mail-12\n  - name: SMTP_PASSWORD\n    value: ',
      '\n  - name: A\n    value: mail-12\n',
    ],
    ['[mail]\nlabel = SMTP password\ncurrent = ', '\n\n[other]\ncurrent = mail-12'],
    ["$a = array('host' => 'mail-12', 'smtp_pass' => '", "');"],
    ["[['name' => 'smtp_pass', 'value' => '", "'], ['name' => 'host', 'value' => 'mail-12']]"],
    ['Array\n(\n    [smtp_pass] => ', '\n    [host] => mail-12\n)'],
    [
      '<td><textarea name="v[1][name]">{$SMTP_PASS}</textarea></td><td><div><textarea name="v[1][value]">',
      '</textarea></div></td>',
    ],
    [
      'all = [{"macro":"{$DB.PASSWORD}","value":"',
      '","type":"0"}, {"macro":"{$DB.HOST}","value":"mail-12"}];',
    ],
    ['v%5B1%5D%5Bname%5D=%7B%24SMTP_PASS%7D&v%5B1%5D%5Bvalue%5D=', '&v%5B2%5D%5Bvalue%5D=mail-12'],
    ['host;password;port\nmail-12;', ';port-12\nmail-13;;port-13\n'],
    ['host,password,port\r\nmail-12,none,port-12\r\nmail-13,', ''],
    ['a:2:{s:9:"smtp_pass";s:11:"', '";s:4:"host";s:7:"mail-12";}'],
  ] as const;
  for (const [before, after] of texts)
    expect(withoutSecrets(before + secret + after)).toBe(before + hidden + after);
  expect(withoutSecrets(`["smtp_pass"]=>\n  string(11) "${secret}"`)).not.toContain(secret);
  // a page may also show settings as text, in which `namedIn` finds the secret
  expect(namedIn(`- name: SMTP_PASSWORD\n  value: ${secret}`)).toContain(secret);
});

test('texts beside the name of a secret stay', () => {
  const texts = [
    '{"title":"Password","href":"/users/12/password","icon":"key-2","id":"menu-item-57","order":4}',
    '{"title":"Our day pass","content":"It opens all museums of the town, and a bus takes you to each of them in 2027."}',
    '<h2>Password</h2><p>Choose one with 12 letters.</p><a href="/a12-b">Sign-in</a>',
    '<tr><th>Name<th>Smtp pass<th>Host<tr><td>Till<td>none<td>mail-12-b',
    '<nav><a>Passwords</a><a>OAuth2-keys</a></nav>',
    '<ul><li>Passwords</li><li>Orders-2026</li></ul>',
    '{"title":"New password for Omar","number":"T-2026-17","project":"IT-support-2"}',
    '{"name":"Token Ring cable","sku":"TR-2044-b","current":"14.50"}',
    '{"name":"Yoga pass","content":"10 classes"}',
    '{"name":"Subway token","customer":"Dana-2","reference":"A-2026-17","ean":"7290001234567"}',
    '<tr><td>17</td><td>Lost password</td><td>Dana Levi</td><td>2026-12-30</td></tr>',
    '<tr><td>Lost password</td><td>INV-2026-17</td><td>Open</td></tr>',
    "if (type === 'password' && key === 'F12-x') open('Password', '/users/12');",
    'tab=password&page=settings-2',
    'Forgot your password?\nWrite to us: dana-2 knows',
    'Token ring: TR-100b',
  ];
  for (const text of texts) expect(withoutSecrets(text)).toBe(text);
  for (const text of texts) expect(evidence('scripts', text)).toBe(text);
  const field = { label: 'Password', type: 'text', selector: '#mail-12', options: ['Password', 'OAuth2'] };
  expect(withoutSecrets(field)).toEqual(field);
});

test('long texts without spaces and long forms are read within the time limit of a test', () => {
  const part = '--x\r\nContent-Disposition: form-data; name="label"\r\n\r\nSMTP password\r\n';
  for (const text of ['密码是パスワード'.repeat(30_000), part.repeat(7000)])
    expect(withoutSecrets(text)).toBe(text);
  const program = `{ /* password */ ${' '.repeat(50_000)}; "`;
  expect(evidence('scripts', program)).toBe(program);
  const data = (password: string) =>
    `shop = { notes: ['${'Bread. '.repeat(80_000)}'], passwords: { till: '${password}' } }`;
  expect(evidence('scripts', data(secret))).toBe(data(hidden));
});

test('a column called a password is hidden, however its heading and its rows are written', () => {
  const tables = [
    { columns: [{ title: 'Login' }, { title: 'Password' }], data: [['till', secret]] },
    { columns: [{ field: 'c7', title: 'Password' }], rows: [{ c1: 'mail-12', c7: secret }] },
    { metaData: { fields: [{ name: 'f3', header: 'Password' }] }, rows: [{ f3: secret }] },
    { colNames: ['Login', 'Password'], rows: [{ id: 'row-12', cell: ['mail-12', secret] }] },
    {
      cols: [{ label: 'Login' }, { label: 'Password' }],
      rows: [{ c: [{ v: 'mail-12' }, { v: secret, f: null }] }],
    },
    { labels: ['Host', 'Password'], values: ['mail-12', secret] },
    [
      ['Login', 'Password'],
      ['mail-12', secret],
    ],
  ];
  for (const table of tables) {
    const given = JSON.stringify(table);
    const expected = given.replace(/\{"v":"hunter2-rye","f":null\}|"hunter2-rye"/, `"${hidden}"`);
    expect(JSON.stringify(withoutSecrets({ json: table }))).toBe(`{"json":${expected}}`);
    expect(withoutSecrets(given)).toBe(expected);
  }
});

test('where one row of an answer has a secret that the page shows, the rows that it doesn’t show are hidden too', () => {
  hideEverywhere(['shown-1a-rye']);
  const rows = [
    ['Till', 'shown-1a-rye', 'mail-1'],
    ['Oven', 'other-2b-rye', 'mail-2'],
    ['Shop', '', 'mail-3'],
  ];
  expect(withoutSecrets({ json: { rows } })).toEqual({
    json: {
      rows: [
        ['Till', hidden, 'mail-1'],
        ['Oven', hidden, 'mail-2'],
        ['Shop', '', 'mail-3'],
      ],
    },
  });
  const cells = rows.map((cell, id) => ({ id, cell }));
  expect(JSON.stringify(withoutSecrets({ json: cells }))).not.toMatch(/rye/);
  const settings = [
    { name: 'smtp_host', value: 'mail-1' },
    { name: 'smtp_pass', value: 'shown-1a-rye' },
  ];
  expect(withoutSecrets({ json: settings })).toEqual({
    json: [settings[0], { name: 'smtp_pass', value: hidden }],
  });
  const records = rows.map(([c1, c7]) => ({ c1, c7 }));
  expect(withoutSecrets({ json: records })).toEqual({
    json: [
      { c1: 'Till', c7: hidden },
      { c1: 'Oven', c7: hidden },
      { c1: 'Shop', c7: '' },
    ],
  });
});

test('thousands of shown passwords, and one of thousands of letters, are hidden quickly', () => {
  const long = '{"a":"é"},'.repeat(4000);
  const many = Array.from({ length: 2000 }, (_, at) => `planted-${at}x`);
  hideEverywhere([long, ...many]);
  expect(withoutSecrets(`${long} Till`)).toBe(`${hidden} Till`);
  expect(withoutSecrets(many.join(' '))).toBe(many.map(() => hidden).join(' '));
});
