import { useCallback, useEffect, useState } from 'react'

/** A reply's last pieces can be drawn after its session has stopped: a file's card, a diagram. */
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

/** An agent that was sent a message is at work long before this. */
const STARTS_WITHIN_MS = 10_000

/** Whether something was sent that the agent has not begun with yet. Its own signs take over from there. */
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
