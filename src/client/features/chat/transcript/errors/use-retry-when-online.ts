import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useNetworkStatus } from '../../../../common/base/use-network-status.ts'

/** An older failure belongs to something that the person has long moved on from. */
const MAX_FAILURE_AGE_MS = 30 * 60_000
const RUN_START_TIMEOUT_MS = 10_000

const isRecent = (failedMs: number) => Date.now() - failedMs < MAX_FAILURE_AGE_MS

export type OnlineRetry = 'offline' | 'trying-again'
type FailedTurn = { failedAt: Date; isConnectionFailure: boolean; isRetryable: boolean; isRunning: boolean; run?: () => void }

/** Runs a turn that failed with the connection again, once, when the connection is back. */
export function useRetryWhenOnline({ failedAt, isConnectionFailure, isRetryable, isRunning, run }: FailedTurn): OnlineRetry | undefined {
  const isOffline = useNetworkStatus() === 'offline'
  // Providers report a lost connection in many ways. If the computer was offline when the turn failed, any error counts as one.
  const [wasOffline] = useState(isOffline)
  const mayRetry = run !== undefined && isRetryable && (isConnectionFailure || wasOffline)
  const [isWaiting, setWaiting] = useState(false)
  // The time of the failure that waits for the connection, or undefined.
  const heldUp = isOffline && mayRetry ? failedAt.getTime() : undefined
  const [seen, setSeen] = useState<number>()
  if (heldUp !== seen) {
    setSeen(heldUp)
    if (heldUp !== undefined) setWaiting(isRecent(heldUp))
  }

  const isBack = isWaiting && !isOffline && mayRetry
  const latest = useRef({ isRunning, run })
  useLayoutEffect(() => {
    latest.current = { isRunning, run }
  })
  useEffect(() => {
    if (isBack && !latest.current.isRunning) latest.current.run?.()
  }, [isBack])
  useEffect(() => {
    if (!isBack || isRunning) return undefined
    const timer = setTimeout(() => setWaiting(false), RUN_START_TIMEOUT_MS)
    return () => clearTimeout(timer)
  }, [isBack, isRunning])

  if (!isWaiting || !mayRetry) return undefined
  return isOffline ? 'offline' : 'trying-again'
}
