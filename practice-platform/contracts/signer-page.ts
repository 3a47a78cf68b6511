// The page that a signing link opens: the document with the signer's fields, and a place to sign.
import type { ContractField } from '../../app/src/shared/contract-fields.ts';
import { html, Markup, page } from '../server/page.ts';

interface State {
  session: string;
  step: string;
  title: string;
  name: string;
  message?: string;
  role?: string;
  documents?: { id: string; name: string; pages: number }[];
  fields?: PageField[];
  annotations?: (PageBox & { label: string; image?: string; url?: string })[];
  values?: Record<string, unknown>;
  locked?: string[];
  requests?: { message: string; response: string }[];
}

interface PageBox {
  document_id: string;
  page: number;
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Fields with a control of their own, built in `control`. */
type OwnControl = 'signature' | 'initials' | 'checkbox' | 'select' | 'radio' | 'attachment';

interface PageField extends PageBox {
  id: string;
  type: ContractField;
  label: string;
  required: boolean;
  options?: string[];
  linked_to?: string;
  signature_method?: string;
  input_policy?: { help?: string; placeholder?: string; formats?: string[] };
  condition?: { field_id: string; equals: unknown };
}

/** Runs in the signer's browser. It is sent as text, so it can't use anything else in this file. */
function runPage() {
  const root = document.querySelector('main')!;
  const token = new URLSearchParams(location.hash.slice(1)).get('token') ?? '';
  let state: State;
  let values: Record<string, unknown> = {};

  function make<Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    props: object = {},
    ...children: (Node | string)[]
  ): HTMLElementTagNameMap[Tag] {
    const node = Object.assign(document.createElement(tag), props);
    node.append(...children);
    return node;
  }

  async function ask(path: string, body?: object) {
    const answer = await fetch(`/api/contracts-public/${path}`, {
      method: body ? 'POST' : 'GET',
      ...(body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
    });
    const data = await answer.json();
    if (!answer.ok) throw new Error(data.detail);
    return data;
  }

  const sentences: Record<string, string> = {
    signing_link_expired: 'This link no longer opens. Ask the sender for a new one.',
    wrong_password: 'This isn’t the password.',
    verification_failed: 'This isn’t the code.',
    required_field: 'Fill in every required field.',
    signer_name_required: 'Enter your name before signing.',
    request_already_open: 'Your question was sent already.',
    ceremony_not_active: 'This request is closed.',
  };
  const problem = make('p', { id: 'problem' });
  problem.setAttribute('role', 'alert');

  async function act(path: string, body: object) {
    problem.textContent = '';
    try {
      show(await ask(`${state.session}/${path}`, body));
    } catch (failure) {
      const [code = '', field] = String((failure as Error).message).split(':');
      problem.textContent = sentences[code] ?? `Check your answers: ${code}`;
      if (field) document.getElementById(`field-${field}`)?.focus();
    }
  }

  function show(next: State) {
    if (!next.step) return;
    state = next;
    document.title = state.title;
    const views: Record<string, () => (Node | string)[]> = {
      password: () => [gate('password', 'Password', 'Open')],
      code: () => [
        make('button', { id: 'send-code', onclick: () => act('send-code', {}) }, 'Email me a code'),
        gate('code', 'Code', 'Continue'),
      ],
      waiting: () => [make('p', {}, 'It isn’t your turn yet. You’ll get an email.')],
      signed: () => [make('p', { id: 'done' }, 'Thank you. Your signature was saved.')],
      closed: () => [make('p', { id: 'closed' }, 'This request is closed.')],
      ready: documentView,
    };
    root.replaceChildren(make('h1', { dir: 'auto' }, state.title), ...(views[state.step]?.() ?? []), problem);
  }

  function gate(name: string, label: string, word: string) {
    const box = make('input', { id: name, type: name === 'password' ? 'password' : 'text' });
    const form = make('form', {}, make('label', {}, label, ' ', box), make('button', {}, word));
    form.onsubmit = (event) => {
      event.preventDefault();
      void act(name, { [name]: box.value });
    };
    return form;
  }

  const isAsked = ({ condition }: PageField) =>
    !condition || (values[condition.field_id] ?? false) === condition.equals;

  function place(node: HTMLElement, box: PageBox) {
    Object.assign(node.style, {
      position: 'absolute',
      left: `${box.x * 100}%`,
      top: `${box.y * 100}%`,
      width: `${box.width * 100}%`,
      height: `${box.height * 100}%`,
    });
    return node;
  }

  function documentView(): Node[] {
    values = { ...state.values };
    const fields = state.fields ?? [];
    const name = make('input', { id: 'name', value: state.name, autocomplete: 'name' });
    const shownFields = new Map<PageField, HTMLElement>();

    function update() {
      for (const [field, node] of shownFields) {
        node.hidden = !isAsked(field);
        const box = node.querySelector<HTMLInputElement>('input:not([type=file])');
        if (field.linked_to && box) box.value = String(values[field.linked_to] ?? '');
      }
    }

    const pages = (state.documents ?? []).flatMap((file) =>
      Array.from({ length: file.pages }, (_, at) => {
        const sheet = make('div', { className: 'sheet' });
        sheet.append(
          make('img', { src: `/api/contracts-public/${state.session}/files/${file.id}/${at}`, alt: '' }),
        );
        const isHere = (box: PageBox) => box.document_id === file.id && box.page === at;
        for (const one of (state.annotations ?? []).filter(isHere))
          sheet.append(
            place(
              one.image
                ? make('img', { src: one.image, alt: one.label, className: 'fixed' })
                : make('a', { href: one.url, rel: 'noreferrer', target: '_blank' }, one.label),
              one,
            ),
          );
        for (const field of fields.filter(isHere)) {
          const node = place(make('div', { className: 'field' }, control(field, update)), field);
          node.style.visibility = 'hidden';
          shownFields.set(field, node);
          sheet.append(node);
        }
        return sheet;
      }),
    );
    update();
    // a page gets its height from its picture: fields that were there earlier would move away under the pointer
    const pictures = pages.flatMap((sheet) => [...sheet.querySelectorAll('img')]);
    void Promise.allSettled(pictures.map((picture) => picture.decode())).then(() => {
      for (const node of shownFields.values()) node.style.visibility = '';
    });

    const question = make('input', { id: 'question', placeholder: 'Ask a question' });
    const reason = make('input', { id: 'reason', placeholder: 'Why you decline' });
    return [
      make('p', { dir: 'auto' }, state.message ?? ''),
      ...pages,
      make('label', {}, 'Your name ', name),
      make(
        'button',
        { id: 'sign', onclick: () => act('sign', { name: name.value, values }) },
        state.role === 'approver' ? 'Approve' : 'Sign',
      ),
      make(
        'p',
        {},
        question,
        make('button', { id: 'ask', onclick: () => act('request', { message: question.value }) }, 'Send'),
      ),
      ...(state.requests ?? []).map((one) =>
        make('blockquote', {}, one.message, ' – ', one.response || 'Sent'),
      ),
      make(
        'p',
        {},
        reason,
        make('button', { id: 'decline', onclick: () => act('decline', { reason: reason.value }) }, 'Decline'),
      ),
    ];
  }

  /** The type of the `<input>` for each kind of field. A long text has a `<textarea>` instead. */
  const inputs: Record<Exclude<ContractField, OwnControl>, string> = {
    text: 'text',
    multiline: '',
    email: 'email',
    phone: 'tel',
    number: 'text',
    date: 'date',
  };

  function control(field: PageField, update: () => void): HTMLElement {
    const { id, type, label, required, options = [], input_policy: policy = {} } = field;
    const props = {
      id: `field-${id}`,
      title: [label, policy.help].filter(Boolean).join('. '),
      placeholder: policy.placeholder || label,
      required,
      disabled: !!state.locked?.includes(id) || !!field.linked_to,
    };
    const keep = (value: unknown) => {
      values[id] = value;
      update();
    };
    const given = values[id];
    if (type === 'signature' || type === 'initials') return signature(field);
    if (type === 'checkbox') {
      const box = make('input', { ...props, type: 'checkbox', checked: given === true });
      box.onchange = () => keep(box.checked);
      return box;
    }
    if (type === 'select') {
      const box = make(
        'select',
        props,
        make('option', { value: '' }, label),
        ...options.map((one) => make('option', {}, one)),
      );
      box.value = String(given ?? '');
      box.onchange = () => keep(box.value);
      return box;
    }
    if (type === 'radio')
      return make(
        'span',
        { id: props.id, tabIndex: -1 },
        ...options.map((one) => {
          const box = make('input', { type: 'radio', name: id, checked: given === one });
          box.onchange = () => keep(one);
          return make('label', {}, box, one);
        }),
      );
    if (type === 'attachment') {
      const box = make('input', { ...props, type: 'file', accept: (policy.formats ?? []).join() });
      box.onchange = () => keep(box.files?.[0] ? { name: box.files[0].name } : '');
      return box;
    }
    const kind = inputs[type];
    const box = kind ? make('input', { ...props, type: kind, dir: 'auto' }) : make('textarea', props);
    box.value = String(given ?? '');
    box.oninput = () => keep(box.value);
    return box;
  }

  /** A signature, drawn with the pointer or typed as a name. */
  function signature({ id, label, signature_method: method = 'both' }: PageField): HTMLElement {
    const board = make('canvas', { id: `field-${id}`, width: 600, height: 160, tabIndex: 0, title: label });
    const pen = board.getContext('2d')!;
    const typed = make('input', { placeholder: label, className: 'typed', id: `typed-${id}` });
    pen.lineWidth = 5;
    pen.lineCap = 'round';
    const at = (event: PointerEvent): [number, number] => {
      const { left, top, width, height } = board.getBoundingClientRect();
      return [((event.clientX - left) / width) * 600, ((event.clientY - top) / height) * 160];
    };
    board.onpointerdown = (event) => {
      board.setPointerCapture(event.pointerId);
      pen.beginPath();
      pen.moveTo(...at(event));
    };
    board.onpointermove = (event) => {
      if (!event.buttons) return;
      pen.lineTo(...at(event));
      pen.stroke();
    };
    board.onpointerup = () => (values[id] = { method: 'drawn', image: board.toDataURL('image/png') });
    typed.oninput = () => (values[id] = typed.value && { method: 'typed', name: typed.value });
    return make(
      'span',
      { className: 'signature' },
      ...(method === 'typed' ? [] : [board]),
      ...(method === 'drawn' ? [] : [typed]),
    );
  }

  ask('open', { token })
    .then(show)
    .catch((failure: Error) => {
      const text = sentences[failure.message] ?? 'This page couldn’t be opened.';
      root.replaceChildren(make('p', { id: 'closed' }, text));
    });
}

/** The bundler may add a helper named `__name`, which the page has to define. */
const script = () => new Markup(`<script>const __name = (it) => it;(${runPage.toString()})();</script>`);

export const signerPage = () =>
  page(
    'Sign',
    html`<style>
        .sheet {
          position: relative;
          direction: ltr;
          margin-block: 16px;
          border: 1px solid var(--line);
        }
        .sheet > img:first-child {
          display: block;
          inline-size: 100%;
          min-block-size: 200px;
        }
        .sheet .field > *,
        .sheet .field .signature > canvas {
          box-sizing: border-box;
          inline-size: 100%;
          block-size: 100%;
          padding: 1px 4px;
          border: 1px solid #4a7ddb;
          background: #e8f0ffcc;
          color: #111;
          font-size: 12px;
        }
        .sheet .signature {
          position: relative;
          display: block;
          padding: 0;
        }
        .sheet .field .signature > canvas {
          border: 0;
        }
        .sheet .typed {
          position: absolute;
          inset-block-end: -22px;
          inset-inline-start: 0;
          inline-size: 100%;
          padding: 0 4px;
          font-size: 11px;
        }
        [hidden] {
          display: none;
        }
      </style>
      <main></main>
      ${script()}`,
  );
