import '@tesselwick/desktop/page/trusted-types.ts'
import './style.css'
import { initExceptionCapture } from './lib/exception-capture/init-exception-capture.ts'
import { watchOpenOverlays } from './lib/watch-open-overlays.ts'
import { start } from './start.tsx'

initExceptionCapture()
watchOpenOverlays()
void start()
