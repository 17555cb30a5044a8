import type { GuestSession } from '@tesselwick/desktop/types/guests.ts'
import type { CdpParams } from '../cdp-messages.ts'

type PageSession = Pick<GuestSession, 'send'>
export type PageScripts = ReturnType<typeof createPageScripts>

export const ADDS_SCRIPT = 'Page.addScriptToEvaluateOnNewDocument'
export const REMOVES_SCRIPT = 'Page.removeScriptToEvaluateOnNewDocument'
/** From then on, the client answers requests of the page in a site's place, and so can put a script into it. */
export const ADDS_ROUTES = 'Fetch.enable'
export const REMOVES_ROUTES = 'Fetch.disable'

/**
 * The scripts that a client has a tab's next pages run first, and its routes. They are in the page only during a turn. The client keeps the
 * ids that it was given for scripts, while each DevTools session of the tab has ids of its own.
 */
export function createPageScripts() {
  const scripts = new Map<string, { params: CdpParams; id?: string }>()
  let last = 0
  let routes: CdpParams | undefined
  /** Each takes something out of a frame of another site. The client sets it again in the frames of the tab's next session. */
  const inFrames: (() => Promise<unknown>)[] = []
  /** The session that has all this now, and when it has the whole of it. */
  let there: { page: PageSession; whole: Promise<unknown> } | undefined
  async function add(page: PageSession, script: { params: CdpParams; id?: string }) {
    const { identifier } = ((await page.send(ADDS_SCRIPT, script.params)) ?? {}) as { identifier?: string }
    if (identifier !== undefined) script.id = identifier
  }
  const removeFrom = async (page: PageSession, id: string | undefined) => id !== undefined && page.send(REMOVES_SCRIPT, { identifier: id })
  /** The client keeps it for its next turn. */
  function takeOut(): void {
    if (!there) return
    const { page, whole } = there
    there = undefined
    if (routes) page.send(REMOVES_ROUTES).catch(() => {}) // The page has closed.
    for (const remove of inFrames.splice(0)) remove().catch(() => {}) // So has the frame.
    for (const script of scripts.values()) {
      const gone = script.id === undefined ? whole.then(() => removeFrom(page, script.id)) : removeFrom(page, script.id)
      gone.catch(() => {}) // The page has closed.
    }
  }

  return {
    async add(page: PageSession, params: CdpParams): Promise<{ identifier: string }> {
      const script = { params }
      if (there?.page === page) await add(page, script)
      const identifier = String(++last)
      scripts.set(identifier, script)
      return { identifier }
    },
    async remove(page: PageSession, { identifier }: CdpParams): Promise<object> {
      const script = scripts.get(String(identifier))
      scripts.delete(String(identifier))
      if (there?.page === page) await removeFrom(page, script?.id)
      return {}
    },
    /** Without `params`, the client has no routes any more. */
    async route(page: PageSession, params?: CdpParams): Promise<unknown> {
      const before = routes
      routes = params
      if (there?.page !== page) return {}
      try {
        return await page.send(params ? ADDS_ROUTES : REMOVES_ROUTES, params)
      } catch (error) {
        routes = before
        throw error
      }
    },
    async addInFrame(page: PageSession, frame: string, method: string, params: CdpParams): Promise<unknown> {
      if (there?.page !== page) return {}
      const added = (await page.send(method, params, frame)) as object
      inFrames.push(() => (method === ADDS_ROUTES ? page.send(REMOVES_ROUTES, {}, frame) : page.send(REMOVES_SCRIPT, added, frame)))
      return added
    },
    /** Call before each command of a turn. The tab's next session knows nothing of this, nor does one that goes on after a turn. */
    async putBack(page: PageSession): Promise<void> {
      if (there?.page !== page) {
        inFrames.length = 0
        for (const script of scripts.values()) delete script.id
        const routing = routes && page.send(ADDS_ROUTES, routes).catch(() => {}) // Some pages refuse them, and work without.
        there = { page, whole: Promise.all([routing, ...Array.from(scripts.values(), (script) => add(page, script))]) }
      }
      await there.whole
    },
    takeOut,
    /** Routes come back with the next command on another page. */
    clear(): void {
      takeOut()
      scripts.clear()
    },
  }
}
