import type { Pipe, Session } from './pipe.ts'

/** Runs work with a session of its own, for settings that must end with that work. */
export async function withOwnSession<Value>(pipe: Pipe, targetId: string, work: (session: Session) => Promise<Value>): Promise<Value> {
  const { sessionId } = await pipe.browser.send('Target.attachToTarget', { targetId, flatten: true })
  try {
    return await work(pipe.session(sessionId))
  } finally {
    pipe.browser.tell('Target.detachFromTarget', { sessionId })
  }
}

/**
 * Returns the system's id of the process that draws a page. The browser has no command for it, but the ids of style sheets begin with it.
 */
export async function processOfPage(pipe: Pipe, targetId: string): Promise<number | undefined> {
  const sheet = await withOwnSession(pipe, targetId, async (own) => {
    own.tell('DOM.enable')
    await own.send('CSS.enable')
    return own.send('CSS.createStyleSheet', { frameId: targetId })
  }).catch(() => undefined) // The page has crashed or closed.
  const [, pid] = /^style-sheet-(\d+)-/.exec(sheet?.styleSheetId ?? '') ?? []
  return pid === undefined ? undefined : Number(pid)
}
