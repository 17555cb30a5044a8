// Runs in every window before its page is drawn. The page waits for this script, so it stays small and imports none of the page's
// libraries.
import { askSync } from '@tesselwick/desktop/page/ask-sync.ts'
import { boot } from '@tesselwick/desktop/page/boot.ts'
import { pathOfFile } from '@tesselwick/desktop/page/file-path.ts'
import { dragIntoGuests, filesAtHand } from '@tesselwick/desktop/page/files-at-hand.ts'
import { holdTyping } from '@tesselwick/desktop/page/hold-typing.ts'
import { openPort } from '@tesselwick/desktop/page/port.ts'
import { windowKeys } from '@tesselwick/desktop/page/window-keys.ts'
import type { WindowButtons } from '@tesselwick/desktop/types/windows.ts'
import { createApi } from './create-api.ts'
import { leaveRoomForButtons, prepareFirstFrame } from './first-frame.ts'

const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
const isReload = navigation?.type === 'reload'

const api = createApi({
  boot,
  isReload,
  openPort,
  askSync,
  pathOfFile,
  filesAtHand,
  dragIntoGuests,
  keys: globalThis,
  keepKeys: () => windowKeys().awaitAnswer(),
  hasLettersWaiting: (event) => windowKeys().waits(event),
})
// Registers its listeners ahead of the page's own scripts.
windowKeys()
// Open the port for procedures now, so that it is ready when the page's scripts run.
Object.assign(globalThis, { api, procedurePort: openPort() })
prepareFirstFrame(document.documentElement, api)
if (boot.windowButtons) leaveRoomForButtons(document.documentElement, boot.windowButtons as WindowButtons)
// The window is on screen before its interface has loaded, and the person may already write. A busy computer takes long for that.
if (document.documentElement.dataset.firstFrame)
  holdTyping({ isFor: (field) => field.isContentEditable || field.matches('input, textarea'), withinMs: 30_000 })
// Zod would otherwise generate code at runtime, which the window's content policy refuses. This script runs before the page's own.
Object.assign(globalThis, { __zod_globalConfig: { jitless: true } })
// Naming this storage makes the browser open it in the background. Otherwise the first read would wait for that.
Reflect.get(globalThis, 'sessionStorage')
