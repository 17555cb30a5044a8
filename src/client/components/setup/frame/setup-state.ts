import { useQuery } from '@tanstack/react-query'
import type { SetupState, SetupStep } from '@tesselwick/shared/setup.ts'
import { atom, useSetAtom } from 'jotai'
import { useCallback } from 'react'
import { api } from '../../../lib/bridge-api.ts'
import { liveOptions, rpcClient } from '../../../rpc/client.ts'

export type HeldStep = { step: SetupStep; isNewStepOnly: boolean }

/**
 * The step that stays on screen whatever the main process says. A page holds its own before it starts what changes the facts; the
 * window's next answer lets go of it.
 */
export const heldSetupStepAtom = atom<HeldStep | null>(null)

/** Where setup stands: from the window's first picture on, then as it changes. */
export const useSetupState = (): SetupState | null =>
  useQuery(liveOptions(rpcClient.setup.live.state)()).data ?? api?.initialSetupState ?? null

/** What did not reach the main process shows in the next state. */
export const sendSetup = (sent: Promise<unknown>): void => void sent.catch(() => {})

export function useFinishSetup(): () => void {
  const setHeld = useSetAtom(heldSetupStepAtom)
  return useCallback(() => {
    setHeld(null)
    sendSetup(rpcClient.setup.finish.call())
  }, [setHeld])
}
