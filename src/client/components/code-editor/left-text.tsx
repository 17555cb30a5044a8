import { ChangeSet } from '@codemirror/state'
import { useMutation } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useState } from 'react'
import { followLeftEdits, type LeftEdits } from '../../lib/live-files/unsaved-edits.ts'
import { rpcClient } from '../../rpc/client.ts'
import { tellUnsaved } from '../document-viewers/states/tell-unsaved.ts'
import type { CodeSession } from './code-session.ts'
import { UnsavedTextNote } from './editor-notes.tsx'
import { excerptOf, wholeText } from './merge/left-edits.ts'

/** An editor that can place the edits that an earlier one left unsaved. */
type TakesBack = Pick<CodeSession, 'placeLeft' | 'putBack'> & { view: { focus: () => void } }

type Offer = { left: LeftEdits; excerpt: string }

/**
 * Offers the edits that earlier editors of a file couldn't save, one at a time. `excerptFor` returns undefined for edits that need no
 * offer.
 */
function useOffer(hostPath: string, excerptFor: (left: LeftEdits) => string | undefined) {
  const [offers, setOffers] = useState<readonly Offer[]>([])
  const hear = useEffectEvent((left: LeftEdits) => {
    const excerpt = excerptFor(left)
    if (excerpt === undefined) left.settle()
    else setOffers((before) => [...before, { left, excerpt }])
  })
  useEffect(() => {
    const followed = new AbortController()
    void followLeftEdits(hostPath, followed.signal, (left) => hear(left))
    return () => followed.abort()
  }, [hostPath])
  const settle = () => {
    offers[0]?.left.settle()
    setOffers((before) => before.slice(1))
  }
  return { offer: offers.at(0), settle }
}

/** Offers to put unsaved edits back into the open text. */
export function LeftText({ hostPath, session }: { hostPath: string; session: TakesBack }) {
  const { offer, settle } = useOffer(hostPath, (left) => {
    const changes = session.placeLeft(left)
    return changes && excerptOf(changes)
  })
  const putBack = () => {
    if (offer) session.putBack(offer.left)
    settle()
    session.view.focus()
  }
  return offer && <UnsavedTextNote excerpt={offer.excerpt} onDiscard={settle} onPutBack={putBack} />
}

/** If the file is gone, offers to create it again with all of its text. */
export function LeftFile({ hostPath, onMade }: { hostPath: string; onMade: () => void }) {
  const { offer, settle } = useOffer(hostPath, ({ edits }) => excerptOf(ChangeSet.fromJSON(edits)))
  const make = useMutation({
    mutationFn: (content: string) => rpcClient.files.write.call({ path: hostPath, content }),
    onSuccess() {
      settle()
      onMade()
    },
    onError: ({ message }) => tellUnsaved(message),
  })
  return offer && <UnsavedTextNote excerpt={offer.excerpt} onDiscard={settle} onPutBack={() => make.mutate(wholeText(offer.left))} />
}
