import { useAtom } from 'jotai'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { DeleteWithProgressDialog } from '../../base/delete-with-progress.tsx'
import { deleteForGoodAtom } from './ask-to-delete.ts'

/** How many things are named. The others are counted. */
const NAMED = 8

/** Asks before things are deleted that can't go to the trash, and names them. */
export function DeleteForGoodDialog() {
  const [asked, setAsked] = useAtom(deleteForGoodAtom)
  const { content, onExitComplete } = useDeferredModalState(asked ?? undefined)
  if (!content) return null
  const { names, onDelete, reason } = content
  const isReplacing = reason === undefined
  const more = names.length - NAMED
  const isOne = names.length === 1
  const what = isOne ? `“${names[0]}”` : `${names.length} items`
  return (
    <DeleteWithProgressDialog
      actionLabel={isReplacing ? 'Replace' : 'Delete for good'}
      description={
        isReplacing
          ? `What’s there now can’t go to the trash. It will be deleted for good once the new ${isOne ? 'one is' : 'ones are'} in place.`
          : `${reason} ${isOne ? 'It' : 'They'} can’t come back.`
      }
      items={isOne ? undefined : [...names.slice(0, NAMED), ...(more > 0 ? [`and ${more} more`] : [])]}
      onDelete={onDelete}
      onExitComplete={onExitComplete}
      onOpenChange={(open) => !open && setAsked(null)}
      open={asked !== null}
      title={isReplacing ? `Replace ${what} for good?` : `Delete ${what} for good?`}
    />
  )
}
