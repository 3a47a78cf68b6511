// The first owner's brain: a bakery's notebooks in English and Hebrew, and two entries in the bin.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { timeAt, timeIn } from '../server/routes.ts';
import { digestOf, madeNotebook, type Brain, type Folder, type Notebook, type Source } from './records.ts';

const folder = (id: string, name: string, parent_id: string | null = null): Folder => ({
  id,
  name,
  parent_id,
});

const folders = () => [
  folder('folder-company', 'Company'),
  folder('folder-staff', 'Staff', 'folder-company'),
  folder('folder-shop', 'Shop and café'),
  folder('folder-suppliers', 'Suppliers', 'folder-shop'),
  folder('folder-hebrew', 'מסמכים בעברית'),
];

let made = 0;

/** `name` includes the file extension; `text` is the file's content. */
function source(name: string, text: string): Source {
  const bytes = new TextEncoder().encode(text);
  return {
    id: `source-${++made}`,
    name: name.replace(/\.\w+$/, ''),
    filename: name,
    type: /\w+$/.exec(name)![0],
    size: bytes.length,
    digest: digestOf(bytes),
    uploadedAt: timeIn(-24 * (3 + (made % 40))),
    text,
    begunAt: 0,
    doneAt: 0,
    tries: 1,
  };
}

interface Contents {
  description?: string;
  sources?: Source[];
  notes?: string[];
  /** The question and the answer of an earlier chat. */
  asked?: [question: string, answer: string];
}

function notebook(id: string, title: string, folder_id: string | null, contents: Contents): Notebook {
  const { description = '', sources = [], notes = [], asked } = contents;
  const at = timeIn(-50);
  const references = sources.slice(0, 1).map(({ id: source_id, filename, text }) => ({
    label: 'S1',
    filename,
    preview: text.split('\n').slice(0, 2).join(' '),
    source_id,
  }));
  return {
    ...madeNotebook(title, folder_id),
    id,
    description,
    created_at: timeAt(Date.parse('2026-03-01T08:00:00Z') + title.length * DAY_MS),
    sources,
    notes: notes.map((content, index) => ({ id: `${id}-note-${index + 1}`, content })),
    sessions: asked
      ? [
          {
            id: `${id}-chat`,
            title: asked[0],
            at,
            messages: [
              { role: 'user', content: asked[0] },
              { role: 'assistant', content: asked[1], references },
            ],
          },
        ]
      : [],
  };
}

/** Twenty-five sources about the same things, so that the map of the notebook shows many connections. */
function recipes(): Source[] {
  const breads = {
    Sourdough: 'White wheat from the Northside harvest.',
    Rye: 'Whole grain and coarse meal.',
    Spelt: 'Light flour, sifted twice.',
    Challah: 'Eggs, honey and sesame seeds.',
    Baguette: 'French type, cold overnight rest.',
  };
  const parts = {
    starter: 'Feed it every morning with equal amounts.',
    kneading: 'Knead until a thin window forms between your fingers.',
    proving: 'Cover the basket and keep it at 24 degrees.',
    baking: 'Begin with steam, then lower the oven after twenty minutes.',
    storing: 'Wrapped in linen it stays fresh for three days.',
  };
  return Object.entries(breads).flatMap(([bread, flour]) =>
    Object.entries(parts).map(([part, advice]) => source(`${bread} ${part}.md`, `${flour}\n${advice}`)),
  );
}

export function readyBrain(): Brain {
  made = 0;
  const notebooks = [
    notebook('notebook-office', 'Office', null, {
      description: 'Prices, hours and whom to call.',
      sources: [
        source(
          'Price list.md',
          'Price list of Olive Street Bakery, valid from January.\nA sourdough loaf costs 6.50.\nA challah costs 7.20 and a dozen rolls 9.00.\nCakes are made to order and start at 38.00.\nWholesale customers get 12% off from 40 loaves a week.',
        ),
        source(
          'Opening hours.txt',
          'The shop is open from Sunday to Thursday, 7:00 to 19:00.\nOn Fridays we close at 14:00.\nThe café terrace is open from May to October.',
        ),
        source(
          'Suppliers.pdf',
          'Flour comes from Northside Mill. Orders are taken until Wednesday noon.\nCall Eva Stern at 555-0142 or write to eva@northside.example.\nBoxes Direct delivers paper bags and boxes within three days. Their number is 555-0188.',
        ),
        source(
          'Emergency contacts.txt',
          'Oven technician: Marco, 555-0119, marco@ovens.example.\nElectrician: Lior, 555-0163.\nThe key to the fuse box hangs behind the office door.',
        ),
      ],
      notes: [
        '**Prices** are reviewed every January and July.',
        'Ask Ben before giving a discount above 12%.',
      ],
      asked: [
        'What does a sourdough loaf cost?',
        'A sourdough loaf costs **6.50** [S1]. Wholesale customers get 12% off from 40 loaves a week [S1].',
      ],
    }),
    notebook('notebook-recipes', 'Recipes', null, {
      description: 'How we bake, bread by bread.',
      sources: recipes(),
      notes: ['Write down the flour’s batch when a dough behaves strangely.'],
    }),
    notebook('notebook-customers', 'Customer questions', null, {
      description: 'What people ask at the counter and by email.',
      sources: [
        source(
          'Allergens.md',
          'All breads contain gluten. The spelt loaf has no wheat.\nWalnut bread and carrot cake contain nuts.\nOur challah contains eggs.',
        ),
        source(
          'Delivery.txt',
          'We deliver within the city from 50.00, on weekdays between 8:00 and 11:00.\nA delivery costs 5.00 and is free from 120.00.',
        ),
      ],
    }),
    notebook('notebook-handbook', 'Employee handbook', 'folder-company', {
      description: 'Shifts, vacation and hygiene.',
      sources: [
        source(
          'Shifts and breaks.md',
          'The early shift begins at 4:00, the late shift at 11:00.\nAfter six hours there is a break of thirty minutes.\nShifts are swapped with Clara until the evening before.',
        ),
        source(
          'Vacation.md',
          'Everyone has 24 days of vacation a year.\nVacation in December is agreed on by October.',
        ),
        source(
          'Hygiene.pdf',
          'Wash your hands before each shift and after each break.\nAprons are washed at 60 degrees.',
        ),
      ],
      asked: ['How much vacation do I have?', 'You have 24 days of vacation a year [S1].'],
    }),
    notebook('notebook-contracts', 'Lease and insurance', 'folder-company', {
      sources: [
        source(
          'Lease 2024.pdf',
          'The lease runs until June 2029.\nThe rent is due on the third working day of each month.\nThe landlord repairs the roof and the front windows.',
        ),
        source(
          'Insurance.pdf',
          'Water damage is insured up to 80,000.\nDamage is reported within five days.',
        ),
      ],
    }),
    notebook('notebook-training', 'Training new bakers', 'folder-staff', {
      sources: [
        source('First week.md', 'Day one: shaping rolls with Omar.\nDay three: the sourdough starter.'),
      ],
      notes: ['Pair every new baker with someone from the early shift.'],
    }),
    notebook('notebook-interviews', 'Interviews', 'folder-staff', {}),
    notebook('notebook-cafe', 'Café', 'folder-shop', {
      description: 'Menu, terrace and coffee machine.',
      sources: [
        source(
          'Coffee machine.md',
          'Clean the steam wand after each use.\nThe water filter is changed every three months.',
        ),
        source(
          'Terrace permit.pdf',
          'The permit for outdoor seating covers eight tables and ends in April 2027.',
        ),
      ],
    }),
    notebook('notebook-mill', 'Northside Mill', 'folder-suppliers', {
      sources: [
        source(
          'Terms 2026.md',
          'Flour is paid within 30 days.\nFrom two tons a month the price falls by 4%.',
        ),
        source('Deliveries.csv', 'date,flour,kilograms\n2026-11-02,strong white,800\n2026-11-16,rye,250'),
      ],
    }),
    notebook('notebook-boxes', 'Boxes Direct', 'folder-suppliers', {
      sources: [source('Sizes.txt', 'Cake boxes come in 20, 24 and 30 centimeters.')],
    }),
    notebook('notebook-customs', 'נהלי שירות', 'folder-hebrew', {
      description: 'איך עונים ללקוחות',
      sources: [
        source(
          'מדריך שירות.txt',
          'על כל פנייה עונים בתוך יום עסקים אחד.\nלקוח שלא היה מרוצה מקבל החזר או מוצר חלופי.\nהטלפון של מוקד השירות הוא 03-555-0101.',
        ),
        source(
          'שעות פעילות.txt',
          'המאפייה פתוחה בימים ראשון עד חמישי, 7:00 עד 19:00.\nבימי שישי סוגרים בשתיים.',
        ),
      ],
      notes: ['לעדכן את שעות הפעילות לפני כל חג.'],
      asked: ['מתי סוגרים בימי שישי?', 'בימי שישי סוגרים בשתיים [S1].'],
    }),
    notebook('notebook-holidays', 'הזמנות לחגים', 'folder-hebrew', {
      sources: [source('ראש השנה.txt', 'הזמנות לחלות עגולות מתקבלות עד שלושה ימים לפני החג.')],
    }),
  ];
  return {
    notebooks,
    folders: folders(),
    bin: [
      {
        batch_id: 'bin-spring',
        kind: 'folder',
        name: 'Spring market',
        folders: [folder('folder-spring', 'Spring market')],
        notebooks: [
          notebook('notebook-stall', 'Market stall', 'folder-spring', {
            sources: [source('Stall.txt', 'The stall stands by the fountain.')],
          }),
        ],
      },
      {
        batch_id: 'bin-old-prices',
        kind: 'notebook',
        name: 'Prices 2024',
        folders: [],
        notebooks: [notebook('notebook-old-prices', 'Prices 2024', null, {})],
      },
    ],
    access: [
      {
        actor_type: 'agent',
        actor_label: 'Maya',
        action: 'question',
        notebook_id: 'notebook-office',
        notebook_title: 'Office',
        target: 'Price list',
        detail: 'Which discount do wholesale customers get?',
        model: 'practice-balanced',
        cost_usd: 0.0042,
        created_at: timeIn(-5),
      },
      {
        actor_type: 'app',
        actor_label: 'Order form',
        action: 'read',
        notebook_id: 'notebook-customers',
        notebook_title: 'Customer questions',
        target: 'Delivery',
        created_at: timeIn(-27),
      },
    ],
    webhooks: [
      {
        id: 'webhook-forms',
        name: 'Contact form',
        token: 'practice-contact-form',
        enabled: true,
        target_mode: 'notebook',
        notebook_id: 'notebook-customers',
        new_notebook_title: null,
        call_count: 14,
      },
    ],
  };
}
