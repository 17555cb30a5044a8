import { useAtom } from 'jotai'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { fewNamed } from '../../../../shared/few-named.ts'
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
  const isOne = names.length === 1
  const what = isOne ? `“${names[0]}”` : `${names.length} items`
  return (
    <DeleteWithProgressDialog
      actionLabel={isReplacing ? 'Replace' : 'Delete for good'}
      description={
        isReplacing
          ? `What’s there now can’t go to the ${osConventions().trash}. It will be deleted for good once the new ${isOne ? 'one is' : 'ones are'} in place.`
          : `${reason} ${isOne ? 'It' : 'They'} can’t come back.`
      }
      items={isOne ? undefined : fewNamed(names, 'and ', NAMED)}
      onDelete={onDelete}
      onExitComplete={onExitComplete}
      onOpenChange={(open) => !open && setAsked(null)}
      open={asked !== null}
      title={isReplacing ? `Replace ${what} for good?` : `Delete ${what} for good?`}
    />
  )
}
