// Runs the given code in a process that records how it ends, like the app does.

import { startExceptionCapture } from '../exceptions/capture.ts'
import { diagnosticsFolder } from '../exceptions/environment.ts'
import { watchUncaughtErrors } from '../exceptions/uncaught.ts'
import { watchMainThreadStalls } from '../watches/main-thread-stalls.ts'
import { startFreezeWatchdog } from '../watches/start-freeze-watchdog.ts'
import { keepFatalReports } from './crash-dumps.ts'
import { reportUncleanExit } from './session-marker.ts'

/**
 * The first two arguments are the Node executable and this script.
 */
const [userDataDir, code] = process.argv.slice(2)
// Goes first, because the session marker written below takes its version from the capture
// environment.
startExceptionCapture({ userDataDir, app: { channel: 'stable', flavor: 'release', packaged: true, version: '1.0.0' } })
watchUncaughtErrors()
reportUncleanExit()
keepFatalReports(diagnosticsFolder())
const { beat, wasHeld } = startFreezeWatchdog()
watchMainThreadStalls(beat, { procedures: { running: () => [], takeRan: () => [] }, wasHeld })
// Encoding keeps characters such as # and % from breaking the URL. A module loaded this way can't
// import by relative path.
await import(`data:text/javascript,${encodeURIComponent(code)}`)
