import { useState, useSyncExternalStore } from 'react'
import { useQuery } from '@tanstack/react-query'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { getGuest, onGuestChanged } from '../../../common/pages/pool.ts'
import { isOwnQuestion, PageDialog } from './page-dialog.tsx'
import { SignInQuestion } from './sign-in-question.tsx'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'

/** The questions that a visible page has for the person. */
export function PageQuestions({ layer, place, targetId }: { layer: number; place: HTMLElement; targetId: BrowserTargetId }) {
  const state = useSyncExternalStore(onGuestChanged, () => getGuest(targetId)?.state())
  const { close, isOver, signIn } = useGuestSignIn(targetId)
  const { address = '', dialog } = state ?? {}
  // What the person is typing for one site mustn't end up in a question of another.
  const isDialogShown = dialog && (!signIn || isOwnQuestion(dialog))
  return (
    <>
      {signIn && <SignInQuestion isOver={isOver} key={signIn.id} layer={layer} onClose={close} place={place} request={signIn} />}
      {isDialogShown && (
        <PageDialog
          dialog={dialog}
          key={`${dialog.kind} ${dialog.message}`}
          layer={layer}
          place={place}
          targetId={targetId}
          url={address}
        />
      )}
    </>
  )
}

/**
 * The sign-in that the page has been waiting for the longest. It stays until the person closes it, even if the page no longer waits:
 * otherwise the page could have the rest of a password typed into it, or into its next question.
 */
function useGuestSignIn(targetId: BrowserTargetId) {
  const { data } = useQuery(liveOptions(rpcClient.browser.live.signIns)())
  const [closed, setClosed] = useState<string>()
  const [signIn, setSignIn] = useState(() => data?.find((request) => request.targetId === targetId))
  const waiting = data?.filter((request) => request.targetId === targetId && request.id !== closed) ?? []
  if (!signIn && waiting[0]) setSignIn(waiting[0])
  const close = () => {
    setClosed(signIn?.id)
    setSignIn(undefined)
  }
  return { close, isOver: !waiting.some(({ id }) => id === signIn?.id), signIn }
}
