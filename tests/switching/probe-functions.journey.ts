// What the crawler does to a page: pressing, closing, turning pages and filling in.
import { expect, test } from 'vitest';
import { SAFETY } from '../../app/src/switching/core/safety.ts';
import { openMarkup } from './markup.ts';

const STAMP = 'data-qve2-swid';
const SUB = `${STAMP}-sub`;

test('a control is clicked where it is, once, and only if it is visible and enabled', async () => {
  const { page, show, run, look } = await openMarkup();
  await show(`<style>html { scroll-behavior: smooth }</style><p style="height:5000px">Far</p>
    <input type="checkbox" ${STAMP}="0"><fieldset disabled><button ${STAMP}="1">Off</button></fieldset>
    <div aria-disabled="true"><a href="#x" ${STAMP}="2">Also off</a></div><span id="host"></span>
    <button ${STAMP}="4" style="display:none" onclick="document.title += 'hidden'">Hidden</button>
    <script>host.attachShadow({ mode: 'open' }).innerHTML = '<button ${STAMP}="3" onclick="document.title += 1">In</button>'</script>`);
  const centre = await run(page.swElementCenter, STAMP, 0);
  expect(centre!.y).toBeGreaterThan(0);
  expect(centre!.y).toBeLessThan(700);
  expect(await run(page.swClick, STAMP, 0)).toEqual({ ok: true });
  expect(await look('document.querySelector("input").checked')).toBe(true);
  expect(await run(page.swClick, STAMP, 3)).toEqual({ ok: true });
  expect(await run(page.swElementCenter, STAMP, 4)).toBeNull();
  expect(await run(page.swClick, STAMP, 4)).toEqual({ ok: true });
  expect(await look('document.title')).toBe('1hidden');
  for (const off of [1, 2])
    expect(await run(page.swClick, STAMP, off)).toMatchObject({ detail: 'control disabled' });
  expect(await run(page.swClick, STAMP, 9)).toMatchObject({ detail: 'stamped element not found' });
});

test('a dialog is closed by Escape, its own close button or a word like “Close”, but never by “Close deal”', async () => {
  const { page, show, run, look } = await openMarkup();
  const layer = (buttons: string) =>
    `<div role="dialog" style="position:fixed;inset:20%;z-index:200" onclick="if (event.target.dataset.shuts) this.remove()">${buttons}</div>`;
  const dismiss = () => run(page.swDismissOverlay, { safety: SAFETY });
  await show('<dialog id="own"><button>Cancel</button></dialog><script>own.showModal()</script>');
  expect(await dismiss()).toEqual({ before: 1, after: 0, clicked: 0, dismissed: true, native: true });
  await show(layer('<button data-shuts=1>Close deal</button>'));
  expect(await dismiss()).toMatchObject({ before: 1, after: 1, clicked: 0, dismissed: false });
  for (const closer of ['×', 'ביטול', 'Close']) {
    await show(layer(`<button>Save</button><button data-shuts=1>${closer}</button>`));
    expect(await dismiss(), closer).toMatchObject({ clicked: 1, dismissed: true });
  }
  await show(
    `<button ${SUB}="0">Behind</button>${layer(`<button role=tab ${SUB}="1">Street</button><button>New</button>`)}`,
  );
  expect(await run(page.swOverlayControls, SUB, 42)).toMatchObject({
    found: true,
    controls: [{ swid: '1', label: 'Street', role: 'tab' }],
  });
  expect(await look('document.querySelectorAll("[role=dialog]").length')).toBe(1);
  const choices = (style: string) => `<ul role="listbox" style="${style}"><li role="option">Dana</li></ul>`;
  await show(choices('position:absolute'));
  expect(await run(page.swFingerprint)).toMatchObject({ overlay: true, overlay_role: 'menu' });
  await show(choices('')); // a part of the page, such as the list of contacts beside their details
  expect(await run(page.swFingerprint)).toMatchObject({ overlay: false });
});

test('tables have the same numbers as in the page’s record, and a pager tells how many pages there are', async () => {
  const { page, show, run } = await openMarkup();
  const grid = (rows: number, more = '') =>
    `<table ${more}><thead><tr><th>No</th><th>Item</th><th>Boxes</th></tr></thead>${'<tr><td>1</td><td>Flour</td><td>4</td></tr>'.repeat(rows)}</table>`;
  const pager = (text: string) =>
    `<div class="pager">${text} <a href="?page=2">2</a><a href="?page=2">Next</a><a href="https://a.example/delete?page=3">Next</a><button>Save and next</button></div>`;
  const probe = () => run(page.swGridProbe, { safety: SAFETY, subAttr: SUB });
  const figures: [text: string, expected: object][] = [
    ['Page 3 of 24 · 480 records', { current: 3, total_pages: 24, total_reported: 480 }],
    ['1–20 of 480', { current: 20, total_pages: 0, total_reported: 480 }],
    ['Seite 3 von 24 · 480 Einträge', { current: 3, total_pages: 24, total_reported: 480 }],
    ['20条/页 共 480 条', { current: 0, total_pages: 0, total_reported: 480 }],
    ['21 - 40 מתוך 1,250', { current: 40, total_pages: 0, total_reported: 1250 }],
  ];
  for (const [text, expected] of figures) {
    await show(`<table><tr><td>Town:</td><td>Haifa</td></tr></table><div>${grid(3)}${pager(text)}</div>`);
    const { grids } = await probe();
    expect(grids).toMatchObject([{ meta_index: 0, rows_in_dom: 3, pager: expected }]);
    expect(grids[0]!.pager!.candidates.map(({ dir, sub }) => dir + sub)).toEqual(['page0', 'next1']);
    expect((await run(page.swCollectPage, { safety: SAFETY })).tables).toHaveLength(1);
  }
  const filters = `<table><tr><td>Status</td><td><select><option>open</select></td><td><input></td></tr></table>`;
  const next = { candidates: [{ dir: 'page' }, { dir: 'next' }] };
  await show(`<form>${filters}${grid(2)}</form>${pager('')}`);
  expect((await probe()).grids).toMatchObject([{ pager: { found: false } }, { pager: next }]);
  await show(
    // the buttons below could turn the pages of either list
    `<section><div style="display:flex">${grid(2)}${grid(2)}</div>${pager('')}</section>`,
  );
  expect((await probe()).grids).toMatchObject([
    { stopped_because: 'shared-pager', pager: null },
    { stopped_because: 'shared-pager' },
  ]);
  await show(`<section><div>${grid(1)}${grid(2, 'aria-rowcount="70"')}</div>${pager('')}</section>`);
  expect((await probe()).grids).toMatchObject([{ pager: { found: false } }, { pager: next }]);
  // the controls around the second list are in the element that also contains the first list and its controls
  const turners = (list: string) =>
    `<p><a href="https://a.example/${list}?from=0">Previous</a> <a href="https://a.example/${list}?from=20">Next</a></p>`;
  const around = (list: string, rows: string) => turners(list) + rows + turners(list);
  await show(`<section><div>${around('orders', grid(3))}</div>${around('returns', grid(2))}</section>`);
  const led = (await probe()).grids.map(({ pager: own }) =>
    own!.candidates.map(({ href }) => href).join(' '),
  );
  expect(led).toEqual([expect.not.stringContaining('returns'), expect.not.stringContaining('orders')]);
  const foot =
    '<tr><td colspan="3"><table><tr><td><a href="?page=1">2</a></td><td><a href="?page=2">›</a></table></tr>';
  const below = (markup: string) => `<div>${grid(2)}${markup}</div>`;
  const places: [markup: string, next: string][] = [
    [`<table><tr><td>Menu</td><td>…</td><td>…</td></tr><tr><td>${grid(3)}${pager('')}</table>`, '1 a'],
    [grid(3).replace('</table>', foot), '0 a'],
    [
      below(`<p class="pagination-info">1–2 of 9</p><ul class="pagination" hidden><li><a>Next</a></ul>
        <ul class="pagination" style="width:150px"><li><a href="?page=2">Next</a></ul>`),
      '0 a',
    ],
    [
      below('<div class="MuiTablePagination-root"><button aria-label="Go to next page">…</button></div>'),
      '0 button',
    ],
    [
      below(
        '<nav class="pager"><a rel="next" href="javascript:void(0)"><svg width="9" height="9"/></a></nav>',
      ),
      '0 a',
    ],
    [below('<div><a href="?limit=10"><img alt="Next Page" width="9" height="9"></a></div>'), '0 a'],
  ];
  for (const [markup, expected] of places) {
    await show(markup);
    const found = (await probe()).grids.flatMap(({ meta_index, pager: own }) =>
      (own?.candidates ?? []).filter(({ dir }) => dir === 'next').map(({ tag }) => `${meta_index} ${tag}`),
    );
    expect(found, markup).toEqual([expected]);
  }
  const buttons = (numbers: string) =>
    numbers.replace(/\d+/g, '<button>$&</button>').replace(/\[(.*?)\]/g, '<b class="active">$1</b>');
  const icon = '<svg width="9" height="9"/>';
  const numbered: [markup: string, pages: string, more: object][] = [
    [
      `<h2>Orders (60)</h2><p>Messages (75)</p>${grid(3)}<div>${buttons('1 2 3 … 6')}</div>`,
      '1 2 3 6',
      { total_reported: 60 },
    ],
    [`${grid(3)}<div>${buttons('1 [2] 3')}</div>`, '1 2 3', { current: 2 }],
    [
      `${grid(3)}<p>1–3 of 9</p><ul style="display:flex"><li>1</li><li><a href="#">2</a></li><li><a href="#">3</a></li></ul>`,
      '1 2 3',
      { current: 1, total_reported: 9 },
    ],
    [
      `${grid(3)}<nav><a aria-label="Go to page 1, current page" aria-current="true">1</a> <a aria-label="Go to page 2">2</a>
        <span>Displaying 1 to 3 of 9 found</span></nav>`,
      'Go to page 1, current page Go to page 2',
      { current: 1, total_reported: 9 },
    ],
    [`${grid(3)}<div>${buttons('10 25 50')}</div>`, '', { total_reported: 0 }],
    // a mailbox, where “Forward” is a disabled button that sends letters on
    [`${grid(3)}<ul><li><a aria-disabled="true">Forward</a></li></ul>`, '', {}],
    [
      `<div>${grid(3)}<a title="Show next page">${icon}</a><a title="Show last page">${icon}</a></div>
        <ul><li><a aria-disabled="true">Forward</a></li></ul>`,
      'Show next page Show last page',
      {},
    ],
    [
      `<table>${'<tr><td><input type="checkbox"><td>Dana'.repeat(3)}</table><a>Next</a><a>Last</a>`,
      'Next Last',
      {},
    ],
    [`${grid(3)}<div style="width:30px">${buttons('1 2 3 4 5')}</div>`, '', {}],
    [grid(3).replaceAll('<td>4', `<td>${buttons('1 2 3 4 5')}`), '', {}],
    [`<p>60 records</p>${grid(3)}`, '', { found: false, total_reported: 60 }],
  ];
  for (const [markup, pages, more] of numbered) {
    await show(`<section>${markup}</section>`);
    const [found] = (await probe()).grids;
    expect(found!.pager, markup).toMatchObject(more);
    expect(found!.pager!.candidates.map(({ label }) => label).join(' '), markup).toBe(pages);
  }
  await show(`<section><div>${grid(1)}${grid(2)}</div></section>`);
  expect(await run(page.swGridRead, { metaIndex: 1, maxRows: 1 })).toMatchObject({
    rows: [['1', 'Flour', '4']],
    truncated: true,
    rows_in_dom: 2,
    column_coordinates: 'static',
  });
  expect(await run(page.swGridRead, { metaIndex: 5 })).toMatchObject({ found: false });

  await show(
    `<div dir="rtl" style="width:500px;overflow-x:auto;scroll-behavior:smooth">${grid(2, 'style="width:1400px"')}</div>`,
  );
  const steps = [];
  for (let at = 0; at < 3; at++)
    steps.push(await run(page.swGridScroll, { metaIndex: 0, axis: 'x', waitMs: 1 }));
  expect(steps).toMatchObject([
    { left: -460, moved: true, at_end: false },
    { left: -900, moved: true, at_end: true },
    { moved: false, at_end: true },
  ]);
});

test('a form is filled with harmless marked values, and then gets its own back', async () => {
  const { page, show, run, look } = await openMarkup();
  await show(`<form><input name=a value=old><input name=short maxlength=5><input name=no pattern="[A-Z]{2}-\\d{4}"><input name=n type=number min=5 max=10 step=2>
    <input name=pin value=1><select name=s><option value=""></option><option value=x>Cancel</option><option value=y>North</option></select>
    <input type=checkbox name=c required><input type=radio name=r value=1 required><input type=radio name=r value=2><button>Save</button></form>`);
  const options = {
    formIndex: 0,
    secretPatterns: SAFETY.SECRET_FIELD_PATTERNS,
    noFillLabels: SAFETY.NO_FILL_LABELS,
  };
  const answer = await run(page.swFillForm, options);
  expect(answer).toMatchObject({
    ok: true,
    valid: true,
    submit_swid: 'fill',
    submit_occluded: false,
    filled: [
      { name: 'a', value: 'QVE2SW-DO-NOT-USE' },
      { name: 'no', value: 'AA-0000' },
      { name: 'n', value: '5' },
      { name: 's', value: 'North' },
      { name: 'c', value: 'true' },
      { name: 'r', value: '1' },
    ],
    skipped: [
      { name: 'short', reason: 'maxlength-shorter-than-marker' },
      { name: 'pin', reason: 'secret-or-payment' },
    ],
  });
  expect(await run(page.swClearFill, { storage: null })).toEqual({
    restored: 6,
    storage: 0,
    remaining_marker: false,
  });
  expect(await look('[...new FormData(document.forms[0])].join()')).toBe('a,old,short,,no,,n,,pin,1,s,');
  await show('<form><input name=a><input type=password required><input name=b></form>');
  expect(await run(page.swFillForm, { formIndex: 0 })).toMatchObject({
    ok: false,
    reason: 'required-field-type',
    filled: [{ name: 'a' }],
  });
  expect(await run(page.swFillForm, { formIndex: 3 })).toEqual({ ok: false, reason: 'form-not-found' });
});
