// What the crawler's functions find in a page. Each function is sent into the page alone, as the crawler sends it.
import { expect, test } from 'vitest';
import { SAFETY } from '../../app/src/switching/core/safety.ts';
import { openMarkup } from './markup.ts';

const office = `<title>Orders</title><style>:root { --accent: teal } .card { height: 40px; padding: 8px }</style>
<nav><ul><li><a href="https://a.example/x" class="active">Elsewhere</a></li><li><a href="#here">Here</a></li></ul></nav>
<main><h1>Orders</h1>
<table><caption>Open</caption><thead><tr><th rowspan=2>No</th><th colspan=2>Item</th></tr><tr><th>Name</th><th>Count</th></tr></thead>
<tbody><tr><td>1</td><td>Flour</td><td>4</td></tr><tr><td>2</td><td colspan=2>Salt</td></tr></tbody></table>
<table><tr><td>Town:</td><td>Haifa</td></tr><tr><td>Credit:</td><td>500</td></tr></table>
<form name="edit"><label>Name <input name="name" value="Dana"></label><label>Size <select name="size"><option>S</option><option selected>M</option></select></label>
<input name="api_token" value="planted-secret"><button>Save</button></form>
<div role="button" style="cursor:pointer">Only a pointer</div><button disabled>Delete</button>
<div id="cards">${'<div class="card"><b>Flour</b> <span>25 kg</span></div>'.repeat(6)}</div>
<div id="host"></div><details><summary>More</summary><p>Folded away</p></details></main>
<script>host.attachShadow({ mode: 'open' }).innerHTML = '<p>Inside the component</p><button>Inner</button>'</script>`;

test('a page becomes one record, and its controls keep their numbers', async () => {
  const { page, show, run } = await openMarkup();
  await show(office);
  const record = await run(page.swCollectPage, { safety: SAFETY });
  expect(record.title).toBe('Orders');
  expect(record.tables).toMatchObject([
    {
      name: 'Open',
      columns: [{ header: 'No' }, { header: 'Item / Name' }, { header: 'Item / Count' }],
      rows: [
        ['1', 'Flour', '4'],
        ['2', 'Salt', 'Salt'],
      ],
      row_count: 2,
    },
  ]);
  expect(record.kv_pairs).toMatchObject([
    { label: 'Town', value: 'Haifa' },
    { label: 'Credit', value: '500' },
  ]);
  expect(record.forms).toMatchObject([
    {
      name: 'edit',
      fields: [{ label: 'Name', value_sample: 'Dana' }, { type: 'select', options: ['S', 'M'] }, {}],
      submit: ['Save'],
    },
  ]);
  expect(JSON.stringify(record)).not.toContain('planted-secret');
  expect(record.collections).toMatchObject([{ selector: '#cards', count: 6, layout: 'block' }]);
  expect(record.text).toContain('Inside the component');
  expect(record.text).not.toContain('Folded away');
  expect(record.design_tokens.css_variables).toEqual({ '--accent': 'teal' });
  expect(record.interactive.map(({ swid }) => swid)).toEqual(record.interactive.map((_, at) => at));
  const kinds = Object.fromEntries(record.interactive.map(({ label, kind }) => [label, kind]));
  expect(kinds).toMatchObject({
    Elsewhere: 'external',
    Save: 'submit',
    Inner: 'button',
    Delete: 'button',
    More: 'toggle',
  });
  expect(record.interactive.find(({ label }) => label === 'Delete')).toMatchObject({
    high_stakes: true,
    disabled: true,
  });

  let before = await run(page.swFingerprint);
  const isAtRest = async () => {
    const earlier = before;
    before = await run(page.swFingerprint);
    return before.hash === earlier.hash;
  };
  await expect.poll(isAtRest).toBe(true); // waits until the page has stopped laying itself out
  expect(await run(page.swRestamp, 'data-qve2-swid')).toMatchObject({ stamped: record.interactive.length });
  expect(await run(page.swFingerprint)).toEqual(before);
  expect((await run(page.swVisibleText, 4000)).text).toContain('Inside the component');
  expect((await run(page.swStyledDom)).nodes.length).toBeGreaterThan(20);
  expect((await run(page.swA11yTree)).nodes).toContainEqual({
    d: 1,
    role: 'heading',
    name: 'Orders',
    tag: 'h1',
    state: [],
  });
  expect((await run(page.swStylesheetsText)).css).toContain('--accent');
});

test('a tooltip doesn’t count as a change, and the same menu of another record looks the same', async () => {
  const { page, show, run } = await openMarkup();
  const menuOf = (id: number) => `<p>Orders</p><a class="watch-${id}">Watch</a>`;
  const looks = [];
  for (const markup of [menuOf(7), `${menuOf(7)}<div role=tooltip><b>Sort by name</b></div>`, menuOf(8)]) {
    await show(markup);
    looks.push(await run(page.swFingerprint));
  }
  expect(looks[1]!.hash).toBe(looks[0]!.hash);
  expect(looks[2]!.marks).toEqual(looks[0]!.marks);
});

test('a running clock counts neither as loading nor as a change', async () => {
  const { page, show, run } = await openMarkup();
  const looks = [];
  for (const [time, left] of [
    ['9:59:59', '10:00'],
    ['10:00:00', '9:59'],
  ]) {
    await show(`<p>Orders <span>open for ${time}</span></p><b>Your session ends in ${left}</b>`);
    const { signature, layout_signature } = await run(page.swPageReadiness);
    looks.push([signature, layout_signature, (await run(page.swFingerprint)).hash]);
  }
  expect(looks[1]).toEqual(looks[0]);
});

test('a page that loads, is empty or asks for a sign-in is known as such', async () => {
  const { page, show, run } = await openMarkup();
  const codes = `<h1>Two-factor authentication</h1><p>Enter the verification code</p>`;
  const pages: [markup: string, expected: { blank?: boolean; loading?: boolean; asks?: boolean }][] = [
    ['<div id=root></div>', { blank: true }],
    ['<p>Hello', {}],
    ['<div class="card-skeleton" style="height:20px">…</div>', { loading: true }],
    ['<div class="skeletonized" style="height:20px">…</div>', { loading: true }],
    ['<p>Half done <progress role=progressbar aria-valuenow=3></progress>', {}],
    ['<form style="display:none"><input type=password></form><p>Orders', {}],
    ['<input type=password>', { asks: true }],
    [codes + '<input maxlength=1 inputmode=numeric>'.repeat(6), { asks: true }],
    ['<p>Verification code</p>' + '<input maxlength=1 inputmode=numeric>'.repeat(6), {}],
  ];
  for (const [markup, { blank = false, loading = false, asks = false }] of pages) {
    await show(markup);
    const sample = await run(page.swPageReadiness);
    const seen = {
      blank: sample.blank,
      loading: sample.loading,
      asks: await run(page.swIsAuthenticationPage),
    };
    expect(seen, markup).toEqual({ blank, loading, asks });
  }
});

test('an application that keeps the address of its sign-in page is known by its way to sign out', async () => {
  const { page, show, run, look } = await openMarkup();
  for (const [markup, asks] of [
    ['<p>Continue with your company account', true],
    ['<p>Orders <a href="/out">Log out</a>', false],
    ['<p>Orders <a href="/out" style="display:none">Log out</a>', true],
  ] as const) {
    await show(markup);
    await look('location.hash = "#/login"');
    expect(await run(page.swIsAuthenticationPage), markup).toBe(asks);
  }
});

test('a link that a script turns into a change counts as a risky control, and not as a way to a page', async () => {
  const { page, show, run } = await openMarkup();
  const changes = ['data-method="post"', 'data-confirm="Sure?"', 'hx-delete="/x"', 'data-turbo-method="put"'];
  const links = [...changes, 'data-remote="true"', 'data-method="get"', ''];
  await show(
    `<base href="http://a.example/"><nav>${links.map((more, at) => `<a href="/${at}" ${more}>${at}</a> `).join('')}</nav>`,
  );
  const { interactive, nav } = await run(page.swCollectPage, { safety: SAFETY });
  expect(interactive.map(({ high_stakes }) => high_stakes)).toEqual([
    true,
    true,
    true,
    true,
    false,
    false,
    false,
  ]);
  expect(interactive.slice(0, 5).map(({ kind }) => kind)).toEqual(Array(5).fill('action'));
  expect(nav.map(({ href }) => href).filter(Boolean)).toEqual(['http://a.example/5', 'http://a.example/6']);
});

test('a custom list has the options of its hidden select, and a control that only leads to a field is marked so', async () => {
  const { page, show, run } = await openMarkup();
  const select = (hiding: string) =>
    `<select name="status" style="${hiding}"><option>Open</option><option>Paid</option></select>`;
  await show(`<form><div>${select('position: absolute; opacity: 0')}
    <button type="button" role="combobox" aria-haspopup="listbox">Open</button></div></form>
    ${select('')}<button aria-haspopup="menu">More</button>
    <label style="cursor: pointer">Town <input name="town"></label>`);
  const { forms, interactive } = await run(page.swCollectPage, { safety: SAFETY });
  expect(forms[0]).toMatchObject({ fields: [{ name: 'status', options: ['Open', 'Paid'] }] });
  expect(interactive.map((one) => one.of_field === true)).toEqual([true, false, true]);
});

test('checkboxes and radio buttons are named by their choices, and a submit button by itself', async () => {
  const { page, show, run } = await openMarkup();
  const size = (value: string, text = value) => `<input type=radio name=size value=${value}> ${text}`;
  await show(`<form><label>${size('Small')}</label><label>${size('Large')}</label></form>
    <form><b>Size</b> ${size('s', 'Small')} <br> ${size('l', 'Large')}</form>
    <form><table><tr><td>Gift</td><td><input type=checkbox name=gift value=1></td></tr></table></form>
    <form><label for=none>Active</label><div><p><label><input type=checkbox name=on value=1></label></p></div></form>
    <form><span>Search</span><input type=submit value=Go name=go></form>`);
  const { forms } = await run(page.swCollectPage, { safety: SAFETY });
  const fields = forms.map((form) => (form as { fields: { label: string; options?: string[] }[] }).fields);
  expect(fields.map(([first]) => [first?.label, first?.options])).toEqual([
    ['Small', ['Small', 'Large']],
    ['Small', ['Small', 'Large']],
    ['Gift', ['Gift']],
    ['Active', ['Active']],
    ['Go', undefined],
  ]);
});

test('menus that open under the pointer are recorded with their links and levels', async () => {
  const { page, show, run } = await openMarkup();
  await show(`<style>li ul, .phone { display: none } li:hover > ul { display: block }</style>
    <div><ul><li><a href="https://a.example/">Home</a></li><li><a href="https://a.example/office">Office</a>
      <ul><li><a href="https://a.example/users">Users</a><ul><li><a href="https://a.example/new">Create</a></ul></ul>
    </ul></div>
    <ul class="phone"><li><a href="https://a.example/phone">For phones</a></li></ul>
    <ul><li><a href="https://a.example/news">News</a></li></ul>`);
  const { nav } = await run(page.swCollectPage, { safety: SAFETY });
  expect(nav.map(({ label, depth }) => `${depth} ${label}`)).toEqual([
    '0 Home',
    '0 Office',
    '1 Users',
    '2 Create',
  ]);
});

test('a value that the page calls a key is recognized as a secret and covered, wherever it is shown', async () => {
  const { page, show, run, look } = await openMarkup();
  const random = (place: number) => `a7f3c9e1b5d20846fe9a${place}b2c4d6e8f01357`;
  const short = 'kUq7ZrTbYhWcXpLmNvEe';
  const feed = '98cfe0d597f2b9e4.ics';
  await show(`<h2>API access key</h2><div><pre>${random(1)}</pre></div>
    <h2>Contact</h2><p>Till ${random(2)} ${random(2)}</p><p>Token: <b>${random(2)}</b></p><label>Mail secret <input value="${random(3)}"></label>
    <p>Token <i>${short}</i></p>
    <table><tr><th>Name</th><th>Key</th></tr><tr><td>Till</td><td>${random(4)}</td></tr></table>
    <h2>Deliveries</h2><p>Secret: •••• <button data-clipboard-text="${random(7)}" data-id="${random(8)}">Copy</button></p>
    <h2>Changes</h2><p>${'Stock was counted again. '.repeat(12)}<a href="#x">${random(5)}</a></p>
    <p>request-tracker5-standalone 2026-12-28T04:25:19</p>
    <p>Key: ordersListHeader2Title</p><p>מפתחים: ${random(9)}</p>
    <p>Secret address: https://office.example.com/ical/${feed}</p>`);
  const shown = [feed, ...[1, 2, 3, 4, 7].map(random), short];
  expect((await run(page.swShownSecrets)).sort()).toEqual(shown);
  const covered = `[...CSS.highlights.get('qve2-switching-secret')].map(String)`;
  expect(await look(covered)).toEqual([...[1, 2, 2, 2].map(random), short, random(4), feed]);
  expect(await look('getComputedStyle(document.querySelector("input")).webkitTextFillColor')).toBe(
    'rgba(0, 0, 0, 0)',
  );
  // secrets are also found in a component that was added later
  const inside = `document.querySelector('h2').attachShadow({ mode: 'open' })`;
  await look(`${inside}.innerHTML = '<p>Key <b>${random(6)}</b></p>'`);
  expect(await run(page.swShownSecrets)).toContain(random(6));
  const cover = `getComputedStyle(document.querySelector('h2').shadowRoot.querySelector('b'), '::highlight(qve2-switching-secret)')`;
  expect(await look(`${cover}.backgroundColor`)).toBe('rgb(128, 128, 128)');
});

test('a value that the page calls a password is hidden everywhere, but words such as “Password policy” stay', async () => {
  const { page, show, run, look } = await openMarkup();
  await show(`<h1>Password policy</h1><nav><ul><li><a href="#p">Password</a></li><li><a href="#q">Passengers</a></li></ul></nav>
    <form><table><tr><th>Server</th><td><input name="host" value="mail.bakery.example"></td></tr>
      <tr><th>Password</th><td><input id="a" name="mailserver_x" value="planted 1 & more"></td></tr></table>
      <label>סיסמה <input id="b" value="planted-2"></label><input type="hidden" name="_wpnonce" value="planted3">
      <label>Passengers <input id="c" value="three-7"></label></form>
    <table><thead><tr><th>Account</th><th>Smtp Pass</th><th>Key account</th></tr></thead>
      ${['planted-4', 'sunshine', '••••••', 'No'].map((pass) => `<tr><td>Till</td><td>${pass}</td><td>Dana-2</td></tr>`).join('')}</table>
    <table><tr><td>smtp_pass</td><td>planted-5</td><td>yes</td></tr><tr><td>smtp_host</td><td>mail-1</td><td>yes</td></tr></table>
    <dl><dt>Clé API</dt><dd><code>planted-6</code></dd><dt>Town</dt><dd>Haifa-9</dd></dl>
    <p>Passwort: planted-7</p><pre>{"client_secret": "planted-8"}</pre><span class="token">let7it</span>
    <div hidden class="post_password">planted-9</div>
    <button data-clipboard-text="planted-10" data-clipboard-target="#smtp_pass">Copy password</button>
    <p>smtp://till:planted-11@mail.example</p><p>The guest password is planted-12. Your password is case-sensitive.</p>`);
  const found = await run(page.swShownSecrets);
  expect(found.sort()).toEqual([
    'planted 1 & more',
    ...[10, 11, 12, 2, 4, 5, 6, 7, 8, 9].map((at) => `planted-${at}`),
    ...['planted3', 'sunshine'],
  ]);
  expect(await look('[...CSS.highlights.get("qve2-switching-secret")].map(String).sort()')).toEqual([
    ...[11, 12, 4, 5, 6, 7, 8, 9].map((at) => `planted-${at}`),
    'sunshine',
  ]);
  const isCovered = 'getComputedStyle(one).webkitTextFillColor === "rgba(0, 0, 0, 0)"';
  expect(await look(`[a, b, c].map((one) => ${isCovered})`)).toEqual([true, true, false]);
  const { forms, tables } = await run(page.swCollectPage, { safety: SAFETY });
  expect(JSON.stringify(forms)).not.toContain('planted');
  expect(tables[0]!.rows.map((row) => row[1])).toEqual(['[redacted]', '[redacted]', '••••••', 'No']);
});

test('the labels of old forms and lists also say which value is a password', async () => {
  const { page, show, run, look } = await openMarkup();
  await show(`<form><table><tr><td>Login</td><td><input value="till-1"></td><td>Password</td><td><input name="f1" value="planted-1"></td></tr></table>
      Password <input name="f2" value="planted-2" style="text-shadow: 0 0 0 red"><br><span>Password</span> <input name="f3" value="planted-3">
      <fieldset><legend>Password</legend><input name="f4" value="planted-4"></fieldset>
      Forgot your password? <input name="mail" value="till@bakery.example"></form>
    <p><b>Password:</b> planted-5<br><b>Host:</b> mail-1</p>
    <table><tr><td>Login</td><td>till-1</td><td>Password</td><td>planted-6</td></tr></table>
    <table><tr><td><b>Name</b></td><td><b>Login</b></td><td><b>Password</b></td></tr><tr><td>Till</td><td>till-1</td><td>planted-7</td></tr></table>
    <table><tr bgcolor="silver"><td>Login</td><td>Password</td></tr><tr><td>till-1</td><td>planted-8</td></tr></table>
    <table><thead><tr><th rowspan="2">Name</th><th colspan="2">Mailbox</th></tr><tr><th>Login</th><th>Password</th></tr></thead>
      <tr><td>Till</td><td>till-1</td><td>planted-9</td></tr></table>
    <div><div>Password</div><div>planted-10</div></div><svg><text y="20">Password: planted-11</text></svg>
    <table><tr><td>Token Ring cable</td><td>TR-2044</td></tr><tr><td>Reisepass</td><td>C01X00T47</td></tr></table>
    <ul><li>Passwords</li><li>Orders-2026</li></ul><ul><li class="token-input-token"><p>Rye-12</p></li></ul>
    <p>${'The shop has many tills. '.repeat(5)}Le mot de passe du café est <b><i>planted-12</i></b>.</p><p>A password is <b>required</b> for it.</p>
    <p>आपका पासवर्ड <b>planted-13</b> है</p><svg><g clip-path="url(#clip0-12)" data-copy="mail-12"></g></svg>
    <form><table><tr><td><textarea name="own[1][name]">{$SMTP_PASS}</textarea><td><div><input name="own[1][value]" value="planted-14"></div></tr>
      <tr><td><textarea name="own[2][name]">{$SMTP_HOST}</textarea><td><div><input name="own[2][value]" value="mail-13"></div></tr></table></form>
    <div><input type="hidden" name="action" value="profile.edit"><p><label>Password</label> <button>Change it</button></p></div>
    <table><tr><td>{$DB.PASSWORD}</td><td>planted-15</td><td>yes</td></tr><tr><td>{$DB.HOST}</td><td>mail-14</td><td>yes</td></tr></table>`);
  const planted = Array.from({ length: 15 }, (_, at) => `planted-${at + 1}`);
  expect((await run(page.swShownSecrets)).sort()).toEqual(planted.sort());
  const styles = `[...document.querySelectorAll('[name=f2], text')].map((one) => [getComputedStyle(one).textShadow, getComputedStyle(one).fill])`;
  expect(await look(styles)).toEqual(Array(2).fill(['none', 'rgba(0, 0, 0, 0)']));
});

test('inner panes are scrolled to their end and back', async () => {
  const { page, show, run } = await openMarkup();
  await show(
    '<div id=pane style="height:300px;overflow:auto;scroll-behavior:smooth"><div style="height:1000px">x</div></div>',
  );
  const steps = [];
  for (let at = 0; at < 4; at++) steps.push(await run(page.swScrollInnerPanes, { action: 'step' }));
  expect(steps).toEqual([
    { scrolled: 1, remaining: true },
    { scrolled: 1, remaining: true },
    { scrolled: 1, remaining: false },
    { scrolled: 0, remaining: false },
  ]);
  await run(page.swScrollInnerPanes, { action: 'restore' });
  expect(await run(page.swScrollInnerPanes, { action: 'status' })).toEqual({ scrolled: 0, remaining: true });
});
