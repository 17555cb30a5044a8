/*
 * Shows the question that `openMany` stores in the atom, runs the stored callback when confirmed,
 * and clears the atom when closed.
 */
import { useAtom } from 'jotai'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { counted } from '../../../kit/tools/counted.ts'
import { ConfirmDialog } from '../../../kit/ui/confirm-dialog.tsx'
import { openManyAtom } from './ask-to-open-many.ts'

/** Asks before many tabs are opened at once. */
export function OpenManyDialog() {
  const [asked, setAsked] = useAtom(openManyAtom)
  const { content } = useDeferredModalState(asked)
  if (!content) return null
  // `open` follows `asked`, while the title and callback come from `content`, which must be there
  // to render at all.
  return (
    <ConfirmDialog
      action="Open"
      description="Each opens in a tab of its own."
      onConfirm={content.onOpen}
      onOpenChange={(isOpen) => !isOpen && setAsked(null)}
      open={asked !== null}
      title={`Open ${counted(content.count, 'item')}?`}
    />
  )
}
