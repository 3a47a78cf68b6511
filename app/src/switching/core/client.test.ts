import { expect, test, vi } from 'vitest';
import { createClient } from './client.ts';
import { isSecretKey } from './secret-names.ts';
import { hideEverywhere, withoutWords } from './known-secrets.ts';
import { evidence, withoutSecrets } from './secrets.ts';

function clientOf(...answers: Response[]) {
  const authFetch = vi.fn(async (_url: string, _init: RequestInit) => answers.shift() ?? Response.json({}));
  return { client: createClient({ apiBase: () => 'https://p.example', authFetch }), authFetch };
}

test('only calls that can’t be doubled are repeated, and only after a temporary failure', async () => {
  vi.useFakeTimers();
  const busy = (status: number, after?: string) =>
    new Response('{"detail":"busy"}', { status, headers: after ? { 'retry-after': after } : {} });
  const outcome = async (
    answers: Response[],
    call: (client: ReturnType<typeof clientOf>['client']) => Promise<unknown>,
  ) => {
    const { client, authFetch } = clientOf(...answers);
    const settled = call(client).then(
      () => 'done',
      (failure: Error) => failure.message,
    );
    await vi.advanceTimersByTimeAsync(5000);
    return [await settled, authFetch.mock.calls.length];
  };
  expect(await outcome([busy(503, '2'), busy(500)], (it) => it.uploadScreen('1', {}, {}))).toEqual([
    'done',
    3,
  ]);
  expect(await outcome([busy(503, '60')], (it) => it.uploadScreen('1', {}, {}))).toEqual(['busy', 1]);
  expect(await outcome([busy(409)], (it) => it.uploadScreen('1', {}, {}))).toEqual(['busy', 1]);
  expect(await outcome([busy(502)], (it) => it.uploadNetwork('1', []))).toEqual(['busy', 1]);
  expect(await outcome([busy(500)], (it) => it.createCapture('https://a.example'))).toEqual(['busy', 1]);
  vi.useRealTimers();
});

test('a pause ends repeatable calls at once, and the others after a time limit', async () => {
  const authFetch = vi.fn(
    (_url: string, { signal }: RequestInit) =>
      new Promise<Response>((_, reject) => {
        const end = () => reject(signal?.reason);
        if (signal?.aborted) end();
        signal?.addEventListener('abort', end);
      }),
  );
  const client = createClient({ apiBase: () => 'https://p.example', authFetch });
  const ended: string[] = [];
  const send = (name: string, call: Promise<unknown>) => void call.catch(() => ended.push(name));
  send('screen', client.uploadScreen('1', {}, {}));
  send('requests', client.uploadNetwork('1', []));
  client.interrupt();
  await vi.waitFor(() => expect(ended).toEqual(['screen']));
  send('later screen', client.uploadScreen('1', {}, {}));
  client.hangUp();
  await vi.waitFor(() => expect(ended.slice(1).toSorted()).toEqual(['later screen', 'requests']));
  await expect(client.uploadNetwork('1', [])).rejects.toThrow('aborted');
  client.listen();
  send('next walk', client.uploadNetwork('1', []));
  await Promise.resolve();
  expect(ended).toHaveLength(3);
});

test('no secret is uploaded, in whatever form it is written', () => {
  const hidden = '[redacted]';
  const given = {
    Authorization: 'x',
    accessToken: 'x',
    authenticity_token: 'x',
    title: 'Orders',
    list: ['Bearer abc.d'],
    key: 'ORDER-2026-12-28-4007',
    accessKey: 'a7f3c9e1b5d20846',
    titleKey: 'ordersListHeader2Title',
    imageKey: 'orders/3f2a9c1b7d8e4f60.jpg',
    clipKey: '3f2a9c1b7d8e4f60.mp4',
    calendarKey: '98cfe0d597f2b9e4.ics',
  };
  expect(withoutSecrets(given)).toEqual({
    ...given,
    Authorization: hidden,
    accessToken: hidden,
    authenticity_token: hidden,
    list: [`Bearer ${hidden}`],
    accessKey: hidden,
    calendarKey: hidden,
  });
  expect(withoutSecrets('/x?code=abc&tab=1')).toBe(`/x?code=${hidden}&tab=1`);
  expect(withoutSecrets('/feeds/rss/dana/98cfe0d597f2b9e4/orders')).toBe(`/feeds/rss/dana/${hidden}/orders`);
  expect(withoutSecrets('user=dana&authenticity_token=abc&x=1')).toBe(
    `user=dana&authenticity_token=${hidden}&x=1`,
  );
  expect(withoutSecrets('{"accessToken":"abc","a":1}')).toBe(`{"accessToken":"${hidden}","a":1}`);
  const markup = '<script>var a</script><input name=a value="b"><meta name="csrf-token" content="abc">';
  expect(evidence('html', markup)).toBe(
    `<input name=a value="${hidden}"><meta name="csrf-token" content="${hidden}">`,
  );
  const map = JSON.stringify({
    sourcesContent: [`get("/x?token=abc"); draw('<input value="' + name + '">')`],
  });
  expect(JSON.parse(String(evidence('scripts', map)))).toEqual({
    sourcesContent: [`get("/x?token=${hidden}"); draw('<input value="' + name + '">')`],
  });
  expect(withoutSecrets({ sample_html: '<input value=b>' })).toEqual({
    sample_html: `<input value="${hidden}">`,
  });
  expect(withoutSecrets('<p>Hi<input name="a" value="half a sec')).toBe(
    `<p>Hi<input name="a" value="${hidden}"`,
  );
});

test('two screens keep different keys when the part in which their addresses differ is hidden', async () => {
  const sent: string[] = [];
  const authFetch = async (_url: string, { body }: RequestInit) => {
    const { screen_key } = JSON.parse(String((body as FormData).get('meta'))) as { screen_key: string };
    sent.push(screen_key);
    return new Response('{}');
  };
  const client = createClient({ apiBase: () => 'https://p.example', authFetch });
  for (const page of ['?code=flour', '?code=salt', '?code=salt', ''])
    await client.uploadScreen('1', { screen_key: `https://shop.example/${page}` }, {});
  expect(new Set(sent).size).toBe(3);
  expect(sent[0]).toMatch(/\?code=\[redacted\]#\w+$/);
  expect(sent[3]).toBe('https://shop.example/');
});

test('a secret is hidden completely, however its quotes are written, and the text around it stays', () => {
  const body = JSON.stringify({ password: 'a "b, 5ecre7', user: 1 });
  const field = '<input name="a" value="b> 5ecre7">';
  const cases = [
    ['html', '<input data-if="a>b" value="', '">'],
    ['html', '<input name="a"value="', '"><p>'],
    ['html', '<meta name="_csrf" content="', '"><meta name="viewport" content="width=1">'],
    ['html', '<div data-page="{&quot;csrf_token&quot;:&quot;', '&quot;,&quot;a&quot;:1}">'],
    ['html', '<a href="/x?a=1&amp;code=', '&amp;b=2">'],
    ['html', '<input placeholder="הקלידו password:"/><p id="a" data-api-key="', '">Hi</p>'],
    ['text', '<s:Body><accessToken xsi:type="string">', '</accessToken><a>1</a>'],
    ['text', '--x\r\nContent-Disposition: form-data; name="user[password]"\r\n\r\n', '\r\n--x--'],
    ['scripts', `if(a.token===b.token)a.password=b.value,c("?x="+d);e={password:'`, `'}`],
    ['scripts', `get({ Authorization: 'Basic `, `' })`],
    ['scripts', `s={"smtp_pass":{"type":"text","value":"`, `"},"host":{"value":"mail-12"}}`],
    ['html', '<div data-s="{&quot;smtp_pass&quot;:[&quot;', '&quot;]}">'],
    ['scripts', `$('#smtp_pass').val('`, `'); $('#smtp_host').val('mail-12')`],
    ['scripts', `document.login.password.value = "`, `"; login.password.title = "Has 8 letters"`],
    ['scripts', `document.getElementById('smtp_pass').value='`, `'`],
    ['scripts', `if (form.pass.value == "`, `" || token.value === "async") open('12')`],
    ['scripts', `if (pass !== "`, `") say('Wrong')`],
    ['scripts', `fetching.use(fetching.createNonceMiddleware( "`, `" ))`],
    ['scripts', `open('/wp-admin/?a=1&amp;_wpnonce=`, `')`],
    [
      'scripts',
      `put('<td class="smtp_pass">`,
      `</td><td class="password">' + row + '</td><td class="pass">{pass}</td>')`,
    ],
    ['scripts', `draw({columns: 2}, [["Till", "Smtp pass"], ["mail-12", "`, `"]], {"id": "mail-12"})`],
    ['scripts', `wp = {"nonce": {"sendToEditor": "`, `"}, "post": {"id": "mail-12"}}`],
    ['scripts', `shop.passwords = { "smtp": "`, `" }; shop.hosts = { "smtp": "mail-12" }`],
    ['scripts', `shop = { hosts: ['mail-12'], now: location.host, passwords: { till: '`, `' } }`],
    ['scripts', `shop = JSON.parse("{\\"hosts\\":[\\"mail-12\\"],\\"passwords\\":{\\"till\\":\\"`, `\\"}}")`],
    [
      'scripts',
      `rows = [['Till', 'Kennwort'], ['mail-12', '`,
      `']]; rows = [{ feld: 'Host', wert: 'mail-12' }]`,
    ],
    ['scripts', `user['password'] = "`, `"; user['host'] = "mail-12"`],
    ['scripts', `/* Password of the till: `, ` */ open('mail-12')`],
    ['html', `<div data-page="{&quot;passwords&quot;:{&quot;till&quot;:&quot;`, `&quot;}}">`],
    ['html', `<div x-data="{ open: false, passwords: ['`, `'] }">`],
    ['scripts', `request.setRequestHeader("Authorization", "`, `")`],
    ['html', `<a onclick="setPassword('`, `')">`],
    ['text', '<Password>\n  <Value>', '</Value>\n</Password>'],
    ['text', 'key: "-----BEGIN PRIVATE KEY-----', '-----END PRIVATE KEY-----"'],
    ['text', 'DB_HOST=mail 12\nDB_PASSWORD=', '\nDB_NAME=two words'],
    ['text', 'Password for the till: ', ' until Monday'],
    ['text', 'आपका पासवर्ड ', ' है'],
    ['scripts', '//# sourceMappingURL=data:application/json;base64,', ''],
    ['styles', '.password:hover{background:url("/x?key=', '")}'],
  ] as const;
  for (const [part, before, after] of cases) {
    expect(evidence(part, `${before}5ecre7${after}`)).toBe(`${before}[redacted]${after}`);
  }
  const late = (password: string) =>
    `setTimeout(() => say('Password: ${password}'), 3000); say('Password: ' + a1b2c3)`;
  expect(evidence('scripts', late('Till-5ecre7'))).toBe(late('[redacted]'));
  const inNumbers = String.raw`[{"label":"\u05e1\u05d9\u05e1\u05de\u05d4","value":"Till-5ecre7"}]`;
  expect(evidence('scripts', inNumbers)).toBe(String.raw`[{"label":"סיסמה","value":"[redacted]"}]`);
  expect(withoutSecrets('{"a":1,"password":{"rules":[],"value":"5ecre7')).toBe(
    '{"a":1,"password":"[redacted]"}',
  );
  expect(JSON.parse(String(withoutSecrets(body)))).toEqual({ password: '[redacted]', user: 1 });
  expect(JSON.parse(String(withoutSecrets(JSON.stringify({ field }))))).toEqual({
    field: '<input name="a" value="[redacted]">',
  });
});

test('one judgement says what a name calls a secret, in all our languages, and hides no word that only names one', () => {
  const secrets = [
    'smtp_pass mailserver_pass smtpPass SMTPPass psw pass1 pass1-text dbpass PASSWORD_ADMIN pwd db_pw _wpnonce nonce apiKey',
    'csrfmiddlewaretoken __RequestVerificationToken client_secret licenseKey column-smtp_pass refreshToken mot_de_passe',
    'passw passwordOld bindpw wpa_psk preSharedKey Paßwort Kennwörter paswoord ססמה 비번 ŞİFRE Şifrem پسورد SMTP授权码',
    'Passwort SMTP-Kennwort הסיסמה パスワード SMTP密码 비밀번호 گذرواژه पासवर्ड Hasło Şifreniz Wachtwoord API-Schlüssel',
  ].flatMap((names) => names.split(' '));
  const phrases = [
    'Smtp Pass',
    'Password *',
    'API key of the till',
    'Contraseña de correo',
    'Mot de passe',
    'סיסמת כניסה',
  ];
  phrases.push(
    'מפתח API',
    'Clé API',
    'Пароль почты',
    'كلمة المرور',
    'پاس ورڈ',
    'Senha do e-mail',
    "Parola d'accesso",
    ...[
      'Wi-Fi parolası',
      'الرمز السري',
      'الرقم السري',
      'WiFi key',
      'Clave del WiFi',
      'Mot passe',
      'رمز الوصول',
      'Clé secrète',
      'Geheimer Schlüssel',
      '私钥',
      '비밀 키',
    ],
  );
  const others = [
    'passenger keyboard compass bypass passwordPolicy password_length passwordMinLength max_tokens token_type annonce',
    'Secretary Секретарь design_tokens screen_key passed password-toggle passwordRequired יסוד tokenExpiresAt monkey',
  ].flatMap((names) => names.split(' '));
  others.push(
    'Reisepass',
    'Kompass',
    'Impfpass-Nr.',
    'ski_pass',
    'pass_rate',
    'token_no',
    'Gate pass',
    'Yoga pass',
    'VIP pass',
    'passwordLastChanged',
  );
  others.push('Token Ring cable', 'Secret Garden', 'Low pass filter', 'Passau');
  others.push('Key account', 'Password policy', 'Password reset', 'Parola chiave', 'key');
  expect([...secrets, ...phrases].filter((name) => !isSecretKey(name))).toEqual([]);
  expect(others.filter(isSecretKey)).toEqual([]);
});

test('what is called a password is hidden in requests, markup and settings; what a page shows of it, however it is written', () => {
  const hidden = '[redacted]';
  const cases = [
    ['mailserver_login=till&mailserver_pass=', '&a=1'],
    ['options%5Bsmtp_pass%5D=', '&a=1'],
    ['/wp-admin/?post=1&amp;_wpnonce=', '&amp;a=1'],
    [
      '<div class="post_title">Bread</div><div class="post_password">',
      '</div><a class="lost-password">Lost it?</a>',
    ],
    ['[{"name":"smtp_pass","type":"text","value":"', '"},{"name":"smtp_host","value":"mail-1"}]'],
    ["define( 'DB_PASSWORD', '", "' ); check(['password', 'address2'], ['token', 'Needs 8 letters'])"],
    ['smtp://till:', '@mail.example, https://shop.example:443/bread@3'],
    ['<td class="wide" data-colname="Smtp Pass">', '</td><code><span class="token">const</span></code>'],
  ] as const;
  for (const [before, after] of cases)
    expect(withoutSecrets(`${before}5ecre7${after}`)).toBe(before + hidden + after);
  const settings = [
    { id: 'smtp_pass', value: '5ecre7' },
    { label: 'Password', value: 'password' },
    { key: 'smtp_host', value: 'mail-1' },
  ];
  expect(withoutSecrets(settings)).toEqual([{ id: 'smtp_pass', value: hidden }, ...settings.slice(1)]);
  const list = { columns: ['name', 'smtp_pass'], rows: [['Till', '5ecre7']] };
  expect(withoutSecrets(list)).toEqual({ ...list, rows: [['Till', hidden]] });

  expect(hideEverywhere(['br3ad & "salt"', 'sunshine'])).toEqual(['br3ad & "salt"', 'sunshine']);
  expect(hideEverywhere(['br3ad&"salt"', 'sunshine'])).toEqual(['sunshine']);
  const written = [
    'br3ad&"salt"',
    'br3ad&amp;&quot;salt&quot;',
    'br3ad&\\"salt\\"',
    'br3ad%26%22salt%22',
    'br3ad&"s',
  ];
  expect(written.map((text) => withoutSecrets(`It is ${text}`))).toEqual(
    written.map(() => `It is ${hidden}`),
  );
  hideEverywhere(['Password2024!']);
  expect(withoutSecrets(['Your Password', 'a=Password2024%21&b=1', 'Cut: Password20'])).toEqual([
    ...['Your Password', `a=${hidden}&b=1`, `Cut: ${hidden}`],
  ]);
  expect(withoutWords({ text: 'sunshine, Sunshine, sunshines' }, ['sunshine'])).toEqual({
    text: `${hidden}, Sunshine, sunshines`,
  });
  expect(hideEverywhere(['5ecre7-half \ud83d'])).toHaveLength(1);
  expect(withoutWords('It is my sun-shine.', ['my sun-shine'])).toBe(`It is ${hidden}.`);
});

test('a name in brackets is a secret’s by its last part, and what a page calls a key is hidden wherever it stands', () => {
  const names = ['settings[mail_api_key]', 'user[password][]', 'rows[token][at]', 'settings[mail_host]'];
  expect(names.filter(isSecretKey)).toEqual(names.slice(0, 2));
  const key = 'a7f3c9e1b5d20846fe9a1b2c4d6e8f01357+/';
  hideEverywhere([key]);
  expect(withoutSecrets({ text: `Yours: ${key}.`, cut: key.slice(0, 20) })).toEqual({
    ...{ text: 'Yours: [redacted]', cut: '[redacted]' },
  });
  expect(evidence('html', `<pre>${key}</pre>`)).toBe('<pre>[redacted]</pre>');
});
