// A web screen is a screen of the main window that is written in React, because it has much state. `time-clock/` is an
// example. Its row in `screens/registry.ts` has its `paths`, which are those of the platform's website, and loads its
// `index.ts`, which is one line: `webScreen({ page, hebrew })`. The page reads its path with `useParams` and
// `useSearchParams` of `react-router`, and changes it with `Link` and `useNavigate`. A path of another screen opens
// that screen.
//
// A screen that the owner leaves sleeps: it keeps its path, its scroll position, what was typed and its open dialog,
// but its React effects end. When the owner comes back, they start and data is read again, which must never overwrite
// what is being edited. A refresh, another business and another language build the screen anew.
export { endSleepingScreens, webScreen } from './web-screen.tsx';
