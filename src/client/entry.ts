/*
 * Boots the page: `trusted-types.ts` is evaluated before the other imports, and the three set-up
 * calls run before `start`.
 */
import '@tesselwick/desktop/page/trusted-types.ts'
import './style.css'
import { initExceptionCapture } from './common/base/init-exception-capture.ts'
import { leaveOutSecondClicks } from './kit/tools/leave-out-second-clicks.ts'
import { watchOpenOverlays } from './kit/tools/watch-open-overlays.ts'
import { start } from './start.tsx'

initExceptionCapture()
watchOpenOverlays()
leaveOutSecondClicks()
void start()
