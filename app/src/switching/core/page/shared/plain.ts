// Reads an element's children, texts and id in a way that works for every form. If a form has a field named "children",
// then `form.children` is that field.
const read = <Value>(element: Element, name: string, { prototype }: { prototype: object } = Element) =>
  Reflect.get(prototype, name, element) as Value;

export const childrenOf = (element: Element) => [...read<HTMLCollection>(element, 'children')];
/** The texts directly in an element, without the texts of elements inside it. */
export const textsOf = (element: Element) =>
  [...read<NodeListOf<ChildNode>>(element, 'childNodes')].filter(
    (node): node is Text => node.nodeType === Node.TEXT_NODE,
  );
export const idOf = (element: Element) => read<string>(element, 'id');
export const controlsOf = (form: HTMLFormElement) => [
  ...read<HTMLFormControlsCollection>(form, 'elements', HTMLFormElement),
];
