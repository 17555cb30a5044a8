import { useQuery } from '@tanstack/react-query'
import type { SetupState, SetupStep } from '@tesselwick/shared/setup.ts'
import { atom, useSetAtom } from 'jotai'
import { useCallback } from 'react'
import { api } from '../../../common/base/bridge-api.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'

export type HeldStep = { step: SetupStep; isNewStepOnly: boolean }

/**
 * A step that stays on screen whatever the main process says. A page sets it before it starts something that changes the facts. The
 * person's next answer in this window releases it.
 */
export const heldSetupStepAtom = atom<HeldStep | null>(null)

/** The current state of setup. It is known from the window's first paint, and then kept up to date. */
export const useSetupState = (): SetupState | null =>
  useQuery(liveOptions(rpcClient.setup.live.state)()).data ?? api?.initialSetupState ?? null

/** Errors are ignored, because the next state shows whether the answer arrived. */
export const sendSetup = (sent: Promise<unknown>): void => void sent.catch(() => {})

export function useFinishSetup(): () => void {
  const setHeld = useSetAtom(heldSetupStepAtom)
  return useCallback(() => {
    setHeld(null)
    sendSetup(rpcClient.setup.finish.call())
  }, [setHeld])
}
