/*
 * Starts a check for updates and shows how it goes. The request itself is short-lived state of the
 * mutation, while the real progress comes from the shared update status, so the button looks at
 * both.
 */
import { useMutation } from '@tanstack/react-query'
import { CircleCheck } from 'lucide-react'
import type { UpdateStatus } from '../../../shared/updates.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { Spinner } from '../../kit/ui/spinner.tsx'
import { toast } from '../../kit/ui/toast/index.ts'
import { WorkingButton } from '../../kit/ui/working-button.tsx'
import { useUpdateStatus } from './use-update-status.ts'

/**
 * Each caller gets its own pending and success state; a failure shows a toast for all of them.
 */
export const useCheckForUpdates = () =>
  useMutation(
    rpcClient.preferences.checkForUpdates.mutationOptions({ onError: (cause) => toast.error('Couldn’t check for updates', { cause }) }),
  )

/**
 * Accepts undefined, so a status that isn't known yet can be looked up and counts as not busy.
 */
const BUSY: ReadonlySet<UpdateStatus['type'] | undefined> = new Set(['available', 'checking', 'downloading'])

/** Looks for a newer build, and says so if there is none. Not offered in a version that doesn't update itself. */
export function CheckForUpdates() {
  const status = useUpdateStatus()?.type
  const { isPending, isSuccess, mutate } = useCheckForUpdates()
  const isBusy = isPending || BUSY.has(status)
  if (status === 'inactive') return null
  // `isSuccess` belongs to this component's own request, so a 'not-available' left by an earlier
  // check doesn't show the message before the person asks.
  if (isSuccess && !isBusy && status === 'not-available')
    return (
      <p className="flex h-8 items-center gap-1.5 text-sm text-soft-foreground" role="status">
        <CircleCheck className="text-success-ink" size={16} />
        You’re on the newest version
      </p>
    )
  // A request that is pending before the status changes reads "Checking…". 'available' already
  // reads "Downloading…".
  return (
    <WorkingButton isWorking={isBusy} onClick={() => mutate(undefined)} size="sm" variant="outline">
      {isBusy && <Spinner delay={0} />}
      {!isBusy ? 'Check for updates' : status === 'downloading' || status === 'available' ? 'Downloading…' : 'Checking…'}
    </WorkingButton>
  )
}
