import { useCallback, useEffect, useRef, useState } from 'react'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { pooledGuest } from '../../../common/pages/pool.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { withAutoOpen } from './auto-opens.ts'

type OpenPage = {
  targetId: BrowserTargetId
  /** The page is in this window and can be driven. */
  isAttached: boolean
  /** The place of the page is visible. */
  isVisible: boolean
  /** The address at which the tab was last. */
  restoreUrl: string | undefined
  /** The tab was created for this window to open, so its address is loaded as a new page, not restored. */
  isNew: boolean
}
type Standing = 'here' | 'elsewhere' | 'crashed'

/** Opens a tab's page if it isn't in this window. A page that is visible in another window stays there until the person asks for it. */
export function useOpenPage({ isAttached, isNew, isVisible, restoreUrl, targetId }: OpenPage) {
  const [missing, setStanding] = useState<Standing>('here')
  const [asked, ask] = useState<{ take: 'always' | 'parked' }>({ take: 'parked' })
  const times = useRef<readonly number[]>([])

  const open = useCallback(
    async (take: 'always' | 'parked') => {
      const address = restoreUrl === undefined ? {} : isNew ? { url: restoreUrl } : { restoreUrl }
      await rpcClient.workspace.browser.open.call({ take, targetId, ...address })
    },
    [isNew, restoreUrl, targetId],
  )
  const latest = useRef(open)
  useEffect(() => void (latest.current = open))

  useEffect(() => {
    if (!isVisible) times.current = []
    if (!isVisible || isAttached) return undefined
    let hasGone = false
    async function openAgain() {
      const next = withAutoOpen(times.current, performance.now())
      if (!next) return setStanding('crashed')
      times.current = next
      try {
        await latest.current(asked.take)
      } catch {
        // Count this as an attempt that failed.
        if (!hasGone) ask({ take: asked.take })
        return undefined
      }
      if (pooledGuest(targetId)) return setStanding('here')
      if (hasGone) return undefined
      times.current = []
      if (asked.take === 'always') {
        void toast('The page stays in its window', { description: 'Opening it here would lose what you entered in it.' })
        ask({ take: 'parked' })
      }
      return setStanding('elsewhere')
    }
    void openAgain()
    return () => {
      hasGone = true
    }
  }, [asked, isAttached, isVisible, targetId])

  // The other window may have hidden the page in the meantime.
  const standing = isAttached ? 'here' : missing
  const isElsewhere = standing === 'elsewhere'
  useEffect(() => {
    if (!isElsewhere) return undefined
    const lookAgain = () => ask({ take: 'parked' })
    addEventListener('focus', lookAgain)
    return () => removeEventListener('focus', lookAgain)
  }, [isElsewhere])

  return {
    standing,
    openHere: () => {
      times.current = []
      setStanding('here')
      ask({ take: 'always' })
    },
  }
}
