// Collects a document's visible elements with the styles that determine their look.
import { isSecretField } from './shared/called.ts';
import { READOUT } from './shared/deep.ts';
import { childrenOf, idOf, textsOf } from './shared/plain.ts';
import { short } from './shared/text.ts';

const STYLES = (
  'display position top left right bottom width height minWidth maxWidth flexDirection flexWrap justifyContent alignItems ' +
  'gap gridTemplateColumns gridTemplateRows marginTop marginRight marginBottom marginLeft paddingTop paddingRight ' +
  'paddingBottom paddingLeft color backgroundColor backgroundImage fontFamily fontSize fontWeight lineHeight letterSpacing ' +
  'textAlign textDecoration textTransform direction borderTop borderRight borderBottom borderLeft borderRadius boxShadow ' +
  'overflow zIndex opacity cursor whiteSpace verticalAlign objectFit unicodeBidi writingMode maskImage maskSize ' +
  'maskPosition maskRepeat maskMode maskComposite'
).split(' ') as (keyof CSSStyleDeclaration)[];

/** The usual values of styles. A style that has its usual value isn't recorded. */
const USUAL: Record<string, string> = {
  display: 'block',
  position: 'static',
  top: 'auto',
  left: 'auto',
  right: 'auto',
  bottom: 'auto',
  minWidth: '0px',
  maxWidth: 'none',
  flexDirection: 'row',
  flexWrap: 'nowrap',
  justifyContent: 'normal',
  alignItems: 'normal',
  gap: 'normal',
  gridTemplateColumns: 'none',
  gridTemplateRows: 'none',
  marginTop: '0px',
  marginRight: '0px',
  marginBottom: '0px',
  marginLeft: '0px',
  paddingTop: '0px',
  paddingRight: '0px',
  paddingBottom: '0px',
  paddingLeft: '0px',
  backgroundColor: 'rgba(0, 0, 0, 0)',
  backgroundImage: 'none',
  fontWeight: '400',
  letterSpacing: 'normal',
  textAlign: 'start',
  textDecoration: 'none solid rgb(0, 0, 0)',
  textTransform: 'none',
  borderRadius: '0px',
  boxShadow: 'none',
  overflow: 'visible',
  zIndex: 'auto',
  opacity: '1',
  cursor: 'auto',
  whiteSpace: 'normal',
  verticalAlign: 'baseline',
  objectFit: 'fill',
};
const LENGTHS: Record<string, number> = { backgroundImage: 200, boxShadow: 120 };

const ATTRIBUTES = (
  'href src alt type name placeholder for aria-label title role value checked selected disabled colspan rowspan scope ' +
  'aria-colindex aria-colcount aria-colspan aria-rowindex aria-controls aria-owns aria-multiline aria-expanded ' +
  'aria-selected aria-disabled aria-multiselectable contenteditable open popover popovertarget popovertargetaction lang ' +
  'dir aria-level aria-valuemin aria-valuemax aria-valuenow aria-valuetext aria-orientation target rel'
).split(' ');

const SILENT = /^(?:SCRIPT|STYLE|NOSCRIPT|TEMPLATE|META|LINK|HEAD|TITLE)$/i;

function stylesOf(style: CSSStyleDeclaration) {
  const kept: Record<string, string> = {};
  for (const name of STYLES as string[]) {
    const value = String(style[name as keyof CSSStyleDeclaration] ?? '');
    const isNoBorder = /^border(?:Top|Right|Bottom|Left)$/.test(name) && value.startsWith('0px');
    if (value && value !== USUAL[name] && !isNoBorder) kept[name] = value.slice(0, LENGTHS[name]);
  }
  return kept;
}

function attributesOf(element: Element) {
  const kept: Record<string, string> = {};
  const isSecret =
    element instanceof HTMLInputElement &&
    element.hasAttribute('value') &&
    (/^(?:password|hidden)$/.test(element.type) || isSecretField(element));
  for (const name of ATTRIBUTES) {
    if (element.hasAttribute(name) && !(name === 'value' && isSecret))
      kept[name] = short(element.getAttribute(name), 300);
  }
  for (const name of element.getAttributeNames()) {
    if (Object.keys(kept).length >= 30) break;
    if (name.startsWith('data-') && !name.startsWith('data-qve2-swid'))
      kept[name] = short(element.getAttribute(name), 60);
  }
  return kept;
}

function pseudoOf(element: Element) {
  const kept: Record<string, object> = {};
  for (const name of ['before', 'after', 'marker']) {
    const style = getComputedStyle(element, `::${name}`);
    const { content, display, visibility } = style;
    if (!content || /^(?:none|normal)$/.test(content) || display === 'none' || visibility === 'hidden')
      continue;
    kept[name] = {
      content: short(content, 500),
      color: style.color,
      fontFamily: short(style.fontFamily, 160),
      fontSize: style.fontSize,
      fontWeight: style.fontWeight,
      display,
      position: style.position,
      backgroundImage: short(style.backgroundImage, 500),
      maskImage: short(style.maskImage, 500),
    };
  }
  return kept;
}

export function swStyledDom({ maxNodes = 6000 }: { maxNodes?: number } = {}) {
  const most = maxNodes || 6000;
  const nodes: object[] = [];
  const orNothing = <Value extends object>(value: Value) => (Object.keys(value).length ? value : undefined);

  function walk(element: Element, parent: number, depth: number, isInShadow: boolean) {
    if (nodes.length >= most || depth > 48) return;
    if (SILENT.test(element.tagName) || element.tagName.toLowerCase() === READOUT) return;
    const style = getComputedStyle(element);
    if (style.display === 'none' || style.visibility === 'hidden') return;
    const { left, top, width, height } = element.getBoundingClientRect();
    const isPlaced = /^(?:absolute|fixed)$/.test(style.position);
    if ((width < 1 || height < 1) && !isPlaced && !element.childElementCount) return;
    const i = nodes.length;
    const isSvg = element.tagName.toLowerCase() === 'svg';
    nodes.push({
      i,
      p: parent,
      t: element.tagName.toLowerCase(),
      b: [left + scrollX, top + scrollY, width, height].map(Math.round),
      s: stylesOf(style),
      id: idOf(element) || undefined,
      c: orNothing([...element.classList].slice(0, 8)),
      a: orNothing(attributesOf(element)),
      x:
        short(
          textsOf(element)
            .map(({ data }) => data)
            .join(' '),
          160,
        ) || undefined,
      pseudo: orNothing(pseudoOf(element)),
      sh: isInShadow || undefined,
      svg: isSvg ? short(element.outerHTML, 4000) : undefined,
    });
    if (isSvg) return;
    for (const child of element.shadowRoot?.children ?? []) walk(child, i, depth + 1, true);
    const isFolded = element instanceof HTMLDetailsElement && !element.open;
    for (const child of childrenOf(element))
      if (!isFolded || child.tagName === 'SUMMARY') walk(child, i, depth + 1, isInShadow);
  }

  if (document.body) walk(document.body, -1, 0, false);
  return {
    url: location.href,
    viewport: { w: innerWidth, h: innerHeight },
    node_count: nodes.length,
    truncated: nodes.length >= most,
    nodes,
  };
}
