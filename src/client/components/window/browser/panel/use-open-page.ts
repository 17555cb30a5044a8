import { useCallback, useEffect, useRef, useState } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { pooledGuest } from '../../../../lib/guest-pool/pool.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { withAutoOpen } from './auto-opens.ts'

type OpenPage = {
  targetId: BrowserTargetId
  /** The page is here and may be driven. */
  isAttached: boolean
  /** The person looks at its place. */
  isVisible: boolean
  /** Where its tab was. */
  restoreUrl: string | undefined
  /** The tab was made for this window to open: its address is no page to come back to, but a new one. */
  isNew: boolean
}
type Standing = 'here' | 'elsewhere' | 'crashed'

/** Opens a tab's page where it is missing. One that another window has on screen stays there until the person asks for it. */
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
        // It counts as an opening that came to nothing.
        if (!hasGone) ask({ take: asked.take })
        return undefined
      }
      if (pooledGuest(targetId)) return setStanding('here')
      if (hasGone) return undefined
      times.current = []
      return setStanding('elsewhere')
    }
    void openAgain()
    return () => {
      hasGone = true
    }
  }, [asked, isAttached, isVisible, targetId])

  // The other window may have put it away since.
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
