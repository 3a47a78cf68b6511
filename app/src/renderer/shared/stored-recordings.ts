// Stores recorded meetings on disk, piece by piece, until they were sent: a meeting can't be repeated. If the window
// closes, at most the last second is lost. There is one recording per `place`, which is a business of an owner.
const DATABASE = 'recordings';
const PARTS = 'parts';

interface RecordingFacts {
  title: string;
  type: string;
  /** The length in milliseconds; 0 while recording. */
  ms: number;
  notebook?: { id: string; title: string };
}

let opening: Promise<IDBDatabase> | undefined;

const settled = <Value>(request: IDBRequest<Value>) =>
  new Promise<Value>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('The storage refused'));
  });

function database() {
  const request = indexedDB.open(DATABASE, 1);
  request.onupgradeneeded = () => request.result.createObjectStore(PARTS);
  return settled(request);
}

async function parts(mode: IDBTransactionMode) {
  const open = await (opening ??= database());
  return open.transaction(PARTS, mode, { durability: 'strict' }).objectStore(PARTS);
}

const allOf = (place: string) => IDBKeyRange.bound([place], [place, []]);

/** Stores what is known about a recording. Throws if that can't be stored on disk. */
export async function storeRecordingFacts(place: string, facts: RecordingFacts): Promise<void> {
  await settled((await parts('readwrite')).put(facts, [place, 'facts']));
}

export async function storeRecordingPiece(place: string, at: number, piece: Blob): Promise<void> {
  const bytes = await piece.arrayBuffer();
  await settled((await parts('readwrite')).put(bytes, [place, 'piece', at]));
}

export async function storedRecording(place: string) {
  const facts = (await settled((await parts('readonly')).get([place, 'facts']))) as
    RecordingFacts | undefined;
  if (!facts) return undefined;
  const range = IDBKeyRange.bound([place, 'piece'], [place, 'piece', []]);
  return { facts, pieces: (await settled((await parts('readonly')).getAll(range))) as ArrayBuffer[] };
}

export async function forgetRecording(place: string): Promise<void> {
  await settled((await parts('readwrite')).delete(allOf(place)));
}

/** The titles of all recordings stored on this computer. */
export async function storedRecordingTitles(): Promise<string[]> {
  const store = await parts('readonly');
  const keys = (await settled(store.getAllKeys())) as string[][];
  const found = keys.filter(([, kind]) => kind === 'facts');
  return Promise.all(found.map(async (key) => ((await settled(store.get(key))) as RecordingFacts).title));
}

export async function forgetRecordings(): Promise<void> {
  await settled((await parts('readwrite')).clear());
}
