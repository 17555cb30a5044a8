import { useCallback, useEffect, useState } from 'react'

/** The last parts of a reply, such as a file's card or a diagram, may be drawn after its session has stopped. */
const TURN_SETTLE_WINDOW_MS = 1500

/** Whether the turn that has just ended may still grow. */
export function useTurnSettleWindow(isAgentAlive: boolean): boolean {
  const [wasAlive, setWasAlive] = useState(isAgentAlive)
  const [isSettling, setSettling] = useState(false)
  if (wasAlive !== isAgentAlive) {
    setWasAlive(isAgentAlive)
    setSettling(wasAlive)
  }
  useEffect(() => {
    if (!isSettling) return undefined
    const timer = setTimeout(() => setSettling(false), TURN_SETTLE_WINDOW_MS)
    return () => clearTimeout(timer)
  }, [isSettling])
  return isSettling
}

/** An agent starts on a message well within this time. */
const STARTS_WITHIN_MS = 10_000

/** Tracks whether a message was sent that the agent hasn't started on yet. Once the agent is running, its own signs take over. */
export function useFollowingSubmit(isAgentAlive: boolean): { isFollowingSubmit: boolean; follow: () => void; letGo: () => void } {
  const [sentAt, setSentAt] = useState<number>()
  if (sentAt !== undefined && isAgentAlive) setSentAt(undefined)
  useEffect(() => {
    if (sentAt === undefined) return undefined
    const timer = setTimeout(() => setSentAt(undefined), STARTS_WITHIN_MS)
    return () => clearTimeout(timer)
  }, [sentAt])
  const follow = useCallback(() => setSentAt(Date.now()), [])
  const letGo = useCallback(() => setSentAt(undefined), [])
  return { isFollowingSubmit: sentAt !== undefined, follow, letGo }
}
