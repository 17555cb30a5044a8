import type { GuestSession } from '@tesselwick/desktop/types/guests.ts'
import type { CdpParams } from '../cdp-messages.ts'

type PageSession = Pick<GuestSession, 'send'>
export type PageScripts = ReturnType<typeof createPageScripts>

export const ADDS_SCRIPT = 'Page.addScriptToEvaluateOnNewDocument'
export const REMOVES_SCRIPT = 'Page.removeScriptToEvaluateOnNewDocument'

/**
 * The scripts that a client has a tab's next pages run first. The client keeps the ids that it was given, while each DevTools session of the
 * tab has ids of its own.
 */
export function createPageScripts() {
  const scripts = new Map<string, { params: CdpParams; id?: string }>()
  let last = 0
  async function add(page: PageSession, script: { params: CdpParams; id?: string }) {
    const { identifier } = ((await page.send(ADDS_SCRIPT, script.params)) ?? {}) as { identifier?: string }
    if (identifier !== undefined) script.id = identifier
  }
  const removeFrom = (page: PageSession, id: string | undefined) => id !== undefined && page.send(REMOVES_SCRIPT, { identifier: id })

  return {
    async add(page: PageSession, params: CdpParams): Promise<{ identifier: string }> {
      const script = { params }
      await add(page, script)
      const identifier = String(++last)
      scripts.set(identifier, script)
      return { identifier }
    },
    async remove(page: PageSession, { identifier }: CdpParams): Promise<object> {
      const script = scripts.get(String(identifier))
      scripts.delete(String(identifier))
      await removeFrom(page, script?.id)
      return {}
    },
    /** Call with the tab's next session, which knows none of the scripts. */
    async putBack(page: PageSession): Promise<void> {
      for (const script of scripts.values()) await add(page, script)
    },
    clear(page: PageSession): void {
      for (const { id } of scripts.values()) void Promise.resolve(removeFrom(page, id)).catch(() => {}) // The page has closed.
      scripts.clear()
    },
  }
}
