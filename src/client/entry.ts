import '@tesselwick/desktop/page/trusted-types.ts'
import './lib/without-generated-code.ts'
import './style.css'
import { initExceptionCapture } from './lib/exception-capture/init-exception-capture.ts'
import { watchOpenOverlays } from './lib/watch-open-overlays.ts'
import { start } from './start.tsx'

initExceptionCapture()
watchOpenOverlays()
void start()
