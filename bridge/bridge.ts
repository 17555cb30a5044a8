// Runs in every window before its page is drawn, which waits for it: it stays small, without the libraries of the page.
import { askSync } from '@tesselwick/desktop/page/ask-sync.ts'
import { boot } from '@tesselwick/desktop/page/boot.ts'
import { pathOfFile } from '@tesselwick/desktop/page/file-path.ts'
import { hasLettersWaiting, keepKeys } from '@tesselwick/desktop/page/lent-keys.ts'
import { filesAtHand } from '@tesselwick/desktop/page/files-at-hand.ts'
import { openPort } from '@tesselwick/desktop/page/port.ts'
import { createApi } from './create-api.ts'
import { prepareFirstFrame } from './first-frame.ts'

const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
const isReload = navigation?.type === 'reload'

const api = createApi({
  boot,
  isReload,
  openPort,
  askSync,
  pathOfFile,
  filesAtHand,
  keys: globalThis,
  keepKeys: () => void keepKeys(document.documentElement, true),
  hasLettersWaiting: (event) => hasLettersWaiting(document.documentElement, event),
})
// Nothing is kept yet, but it hears of keys ahead of the page's own scripts.
keepKeys(document.documentElement, false)
// The port for procedures is open by the time the page's scripts have come.
Object.assign(globalThis, { api, procedurePort: openPort() })
prepareFirstFrame(document.documentElement, api)
// Schemas would write code for themselves, which the window's content policy refuses. The page's scripts run in the order of their coming.
Object.assign(globalThis, { __zod_globalConfig: { jitless: true } })
// Naming this storage has the browser open it in the background. The first look into it would wait for that.
Reflect.get(globalThis, 'sessionStorage')
