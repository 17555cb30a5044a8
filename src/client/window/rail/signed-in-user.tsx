import { useQuery } from '@tanstack/react-query'
import { useEffect, useMemo, useRef, type ReactNode } from 'react'
import { LiveUserContext } from '../../common/base/use-live-user.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'

/** Provides the person who is signed in to the app's own account. Loads it again whenever the app gets or loses the focus. */
export function SignedInUser({ children }: { children: ReactNode }) {
  const { data, isError, refetch } = useQuery(liveOptions(rpcClient.user.live.me)())
  const focus = useQuery(liveOptions(rpcClient.utils.events.windowFocusChanged)()).data
  const seen = useRef(focus)
  useEffect(() => {
    if (seen.current === focus) return
    seen.current = focus
    void refetch()
  }, [focus, refetch])
  const user = useMemo(() => ({ data: data ?? undefined, isError, refetch }), [data, isError, refetch])
  return <LiveUserContext value={user}>{children}</LiveUserContext>
}
