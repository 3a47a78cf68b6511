// Reads an element's children, texts and id. Directly on a form, these names may answer a field with such a name
// instead.
const read = <Value>(element: Element, name: string, { prototype }: { prototype: object } = Element) =>
  Reflect.get(prototype, name, element) as Value;

export const childrenOf = (element: Element) => [...read<HTMLCollection>(element, 'children')];
/** An element's own texts, without those of the elements below it. */
export const textsOf = (element: Element) =>
  [...read<NodeListOf<ChildNode>>(element, 'childNodes')].filter(
    (node): node is Text => node.nodeType === Node.TEXT_NODE,
  );
export const idOf = (element: Element) => read<string>(element, 'id');
export const controlsOf = (form: HTMLFormElement) => [
  ...read<HTMLFormControlsCollection>(form, 'elements', HTMLFormElement),
];
