import { ChangeSet } from '@codemirror/state'
import { useMutation } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useState } from 'react'
import { keptNamesOf } from '../../../../shared/unsaved-edits.ts'
import { followLeftEdits, type LeftEdits } from '../../../common/files/live/unsaved-edits.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { tellUnsaved } from '../viewers/states/tell-unsaved.ts'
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
function useOffer(name: string, excerptFor: (left: LeftEdits) => string | undefined) {
  const [offers, setOffers] = useState<readonly Offer[]>([])
  const hear = useEffectEvent((left: LeftEdits) => {
    const excerpt = excerptFor(left)
    if (excerpt === undefined) left.settle()
    else setOffers((before) => [...before, { left, excerpt }])
  })
  useEffect(() => {
    const followed = new AbortController()
    void followLeftEdits(name, followed.signal, (left) => hear(left))
    return () => followed.abort()
  }, [name])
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

/**
 * For a file that is gone, offers to create it again with all that its editors, of any kind, couldn't save. The text can also be copied, since
 * the file's disk may be elsewhere.
 */
export const LeftFile = ({ hostPath }: { hostPath: string }) =>
  keptNamesOf(hostPath).map((name) => <LeftWhole hostPath={hostPath} key={name} name={name} />)

function LeftWhole({ hostPath, name }: { hostPath: string; name: string }) {
  const { offer, settle } = useOffer(name, ({ edits }) => (name === hostPath ? excerptOf(ChangeSet.fromJSON(edits)) : ''))
  const make = useMutation({
    mutationFn: (content: string) => rpcClient.files.write.call({ path: hostPath, content }),
    onSuccess() {
      tellUnsaved(hostPath, 'saved')
      settle()
    },
    onError: ({ message }) => tellUnsaved(hostPath, 'error', message),
  })
  if (!offer) return null
  const content = wholeText(offer.left)
  return (
    <UnsavedTextNote
      copied={content}
      excerpt={offer.excerpt}
      onDiscard={settle}
      onPutBack={content === undefined ? undefined : () => make.mutate(content)}
    />
  )
}
