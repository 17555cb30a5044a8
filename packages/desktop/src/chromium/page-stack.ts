import type { Session } from './pipe.ts'

const PAUSE_WAIT_MS = 1000
/** Marks the expression that pauses an idle page. */
const OWN_SOURCE = 'tesselwick-look'

/**
 * Lets the page's stack be read later, even while the page is busy. WebAssembly on the page's own thread then runs at less than half its
 * speed, so heavy engines belong in workers.
 */
export function watchStack(session: Session) {
  session.tell('Debugger.enable')
  // Resume after any pause, even after a forgotten `debugger` statement.
  session.on('Debugger.paused', () => session.tell('Debugger.resume'))
}

/** Returns one line for each call, the innermost first. Empty if the page is idle or can't be paused. */
export async function readStack(session: Session): Promise<string> {
  let ownScript = ''
  const stopLooking = session.on('Debugger.scriptParsed', ({ scriptId, url }) => {
    if (url === OWN_SOURCE) ownScript = scriptId
  })
  const paused = new Promise<string>((resolve) => {
    const timer = setTimeout(() => finish(''), PAUSE_WAIT_MS)
    const stop = session.on('Debugger.paused', ({ callFrames }) =>
      finish(
        callFrames
          .filter(({ location }) => location.scriptId !== ownScript)
          .map(
            ({ functionName, url, location }) =>
              `at ${functionName || '(anonymous)'} (${url}:${location.lineNumber + 1}:${(location.columnNumber ?? 0) + 1})`,
          )
          .join('\n'),
      ),
    )
    function finish(stack: string) {
      clearTimeout(timer)
      stop()
      stopLooking()
      resolve(stack)
    }
  })
  session.tell('Debugger.pause')
  session.tell('Runtime.evaluate', { expression: `0\n//# sourceURL=${OWN_SOURCE}` })
  return paused
}
