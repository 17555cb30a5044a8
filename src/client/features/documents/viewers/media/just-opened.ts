import { useRouter } from '@tanstack/react-router'
import { useEffect, useState } from 'react'
import { api } from '../../../../common/base/bridge-api.ts'
import type { AppRouter } from '../../../../common/tabs/routers/create-router.ts'

/** Where tabs have been or what was closed doesn't count as shown. */
const NOT_SHOWN = new Set(['future', 'history', 'past', 'recentlyClosed'])
/** Files that tabs showed when the window started, and that it hasn't drawn since. */
const restored = filesIn(api?.keptState.atStart)
/** The history entries whose files have been drawn. Each entry has a key of its own, which it keeps when the person comes back to it. */
const drawnEntries = new Set<string | undefined>()

/** Whether the person has just opened this file, rather than come back to it or chosen a tab that was restored with the window. */
export function useJustOpened(hostPath: string): boolean {
  const history = (useRouter({ warn: false }) as AppRouter | undefined)?.history
  const [isJustOpened] = useState(() => {
    const { __TSR_key: key, isReaddressed } = history?.location.state ?? {}
    return !restored.has(hostPath) && !isReaddressed && !(key !== undefined && drawnEntries.has(key))
  })
  useEffect(() => {
    restored.delete(hostPath)
    const note = () => drawnEntries.add(history?.location.state.__TSR_key)
    note()
    // A tab that notes something else in its address, such as the selected row, gives the entry a new key.
    return history?.subscribe(({ action, location }) => {
      if (action.type === 'REPLACE' && filesIn(location.href).has(hostPath)) note()
    })
  }, [history, hostPath])
  return isJustOpened
}

/** The files that are named by the addresses in a value, however deep. */
export function filesIn(value: unknown): Set<string> {
  const text = JSON.stringify(value, (key, part: unknown) => (NOT_SHOWN.has(key) ? undefined : part)) ?? ''
  const addresses = text.matchAll(/"\/files\?([^"#]*)/g)
  return new Set(Array.from(addresses, ([, search]) => new URLSearchParams(search).get('file')).filter((file) => file !== null))
}
