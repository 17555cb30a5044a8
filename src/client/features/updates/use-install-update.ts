import { useQuery } from '@tanstack/react-query'
import { useCallback, useState } from 'react'
import type { InstallOutcome, UpdateStatus } from '../../../shared/updates.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { reasonOf } from '../../common/base/rpc/reason-of.ts'
import { toast } from '../../kit/ui/toast/index.ts'

type InstallAnswer = { error: Error; outcome?: undefined } | { error?: undefined; outcome: InstallOutcome }

/**
 * Installs the downloaded update. `restarting` is true from the click on, so that the checks before quitting aren't shown as a check for
 * updates. `status` is the update's current status, because an error may only appear there after the call has returned.
 */
function useInstallUpdate(status: UpdateStatus['type'] | undefined) {
  const [restarting, setRestarting] = useState(false)
  const [seen, setSeen] = useState(status)
  if (status !== seen) {
    setSeen(status)
    if (status === 'error') setRestarting(false)
  }
  const install = useCallback(async (): Promise<InstallAnswer> => {
    setRestarting(true)
    try {
      const outcome = await rpcClient.preferences.quitAndInstall.call()
      if (outcome.type !== 'installing') setRestarting(false)
      return { outcome }
    } catch (error) {
      setRestarting(false)
      return { error: error instanceof Error ? error : new Error('The update could not be asked for', { cause: error }) }
    }
  }, [])
  return { install, restarting }
}

/** Like `useInstallUpdate`, but also shows toasts about problems. */
export function useRestartToUpdate(status: UpdateStatus['type'] | undefined) {
  const { install, restarting } = useInstallUpdate(status)
  const restart = useCallback(async () => {
    const answer = await install()
    if (answer.error) return toastInstallFailure(answer.error)
    const { outcome } = answer
    if (outcome.type === 'failed') toastInstallFailure(new Error(outcome.message), outcome.message)
    if (outcome.type === 'deferred')
      toast.info(`Getting version ${outcome.version} instead`, {
        description: 'A newer version was just released. You can install it once the download finishes.',
      })
  }, [install])
  return { restart, restarting }
}

/** If the error has no message for the person, the toast says what they can do. */
function toastInstallFailure(cause: unknown, description: string = reasonOf(cause) || 'Try again in a moment.'): void {
  toast.error('Couldn’t install the update', { cause, description })
}

/** Whether the system will ask for the person's password. A control that installs the update should say so first. */
export const useInstallAsksForPassword = (): boolean =>
  useQuery(rpcClient.updates.installAsksForPassword.queryOptions({ staleTime: Infinity })).data ?? false
