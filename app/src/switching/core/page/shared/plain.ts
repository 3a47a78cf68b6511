// What the browser knows of any element. A form answers with a field of its own where one is called like what it is asked
// for, such as "children" or "id".
const read = <Value>(element: Element, name: string, { prototype }: { prototype: object } = Element) =>
  Reflect.get(prototype, name, element) as Value;

export const childrenOf = (element: Element) => [...read<HTMLCollection>(element, 'children')];
/** Its own, without what stands in the elements below it. */
export const textsOf = (element: Element) =>
  [...read<NodeListOf<ChildNode>>(element, 'childNodes')].filter(
    (node): node is Text => node.nodeType === Node.TEXT_NODE,
  );
export const idOf = (element: Element) => read<string>(element, 'id');
export const controlsOf = (form: HTMLFormElement) => [
  ...read<HTMLFormControlsCollection>(form, 'elements', HTMLFormElement),
];
