import type { GuestSession } from '@tesselwick/desktop/types/guests.ts'
import type { CdpParams } from '../cdp-messages.ts'

type PageSession = Pick<GuestSession, 'send'>
export type PageScripts = ReturnType<typeof createPageScripts>

export const ADDS_SCRIPT = 'Page.addScriptToEvaluateOnNewDocument'
export const REMOVES_SCRIPT = 'Page.removeScriptToEvaluateOnNewDocument'

/**
 * The scripts that a client has a tab's next pages run first. The client keeps the ids that it was given, while each DevTools session of the
 * tab has ids of its own. They are in the page only during a turn.
 */
export function createPageScripts() {
  const scripts = new Map<string, { params: CdpParams; id?: string }>()
  let last = 0
  /** The session that has the scripts now, and when it has all of them. */
  let there: { page: PageSession; whole: Promise<unknown> } | undefined
  async function add(page: PageSession, script: { params: CdpParams; id?: string }) {
    const { identifier } = ((await page.send(ADDS_SCRIPT, script.params)) ?? {}) as { identifier?: string }
    if (identifier !== undefined) script.id = identifier
  }
  const removeFrom = async (page: PageSession, id: string | undefined) => id !== undefined && page.send(REMOVES_SCRIPT, { identifier: id })
  /** The client keeps the scripts for its next turn. */
  function takeOut(): void {
    if (!there) return
    const { page, whole } = there
    there = undefined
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
    /** Call before each command of a turn. The tab's next session knows none of the scripts, nor does one that goes on after a turn. */
    async putBack(page: PageSession): Promise<void> {
      if (there?.page !== page) {
        for (const script of scripts.values()) delete script.id
        there = { page, whole: Promise.all(Array.from(scripts.values(), (script) => add(page, script))) }
      }
      await there.whole
    },
    takeOut,
    clear(): void {
      takeOut()
      scripts.clear()
    },
  }
}
