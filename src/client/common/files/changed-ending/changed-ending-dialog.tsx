import { useAtom } from 'jotai'
import { useEffect } from 'react'
import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { ConfirmDialog } from '../../../kit/ui/confirm-dialog.tsx'
import { changedEndingAtom } from './ask-about-ending.ts'

/** Asks before a file gets another ending. */
export function ChangedEndingDialog() {
  const [asked, setAsked] = useAtom(changedEndingAtom)
  const { content } = useDeferredModalState(asked)
  // However the question ends, also if another dialog takes its place. Only the first answer counts.
  useEffect(() => () => asked?.answer(false), [asked])
  if (!content) return null
  const { answer, name } = content
  return (
    <ConfirmDialog
      action="Change"
      description={`Without “.${extensionOf(name)}” at its end, the file may no longer open in the right program.`}
      onConfirm={() => answer(true)}
      onOpenChange={(isOpen) => !isOpen && setAsked(null)}
      open={asked !== null}
      title={`Change the ending of “${name}”?`}
    />
  )
}
