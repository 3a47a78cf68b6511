// Made-up customers, orders and stock of the wholesaler who uses the old application.
const towns = ['Haifa', 'Lyon', 'Porto', 'Ghent', 'Graz', 'Bergen', 'Turin', 'Cork'];
const shops = [
  'Corner Bakery',
  'Olive & Thyme',
  'Market Hall Deli',
  'The Green Grocer',
  'Harbour Café',
  'Mill Street Foods',
];
const goods = [
  'Flour, 25 kg',
  'Olive oil, 5 l',
  'Chickpeas, 10 kg',
  'Green tea, 1 kg',
  'Honey, 6 jars',
  'Sea salt, 12 bags',
];

const pick = <Item>(list: Item[], at: number) => list[at % list.length]!;

export type Warehouse = ReturnType<typeof openWarehouse>;

export function openWarehouse() {
  const customers = Array.from({ length: 12 }, (_, at) => ({
    id: String(101 + at),
    name: `${pick(shops, at)} ${pick(towns, at * 3 + 1)}`,
    town: pick(towns, at * 3 + 1),
    credit: 500 * (1 + (at % 5)),
  }));
  const orders = Array.from({ length: 24 }, (_, at) => ({
    id: String(4001 + at),
    customer: pick(customers, at * 5).id,
    item: pick(goods, at),
    count: 1 + ((at * 7) % 9),
    state: pick(['New', 'Packed', 'Sent', 'Paid'], at),
  }));
  const notes: string[] = [];
  return {
    customers,
    orders,
    notes,
    stock: () => goods.map((name, at) => ({ name, left: 40 + at * 13 })),
    customerOf: (id: string) => customers.find((one) => one.id === id),
    deleteCustomer(id: string) {
      const at = customers.findIndex((one) => one.id === id);
      if (at >= 0) customers.splice(at, 1);
    },
  };
}
