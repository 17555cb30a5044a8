/*
 * Deletes a skill in up to two steps. The first call asks for the trash; its result is what
 * `putBack` needs for the undo, so it is kept in the toast's action. If the call fails with
 * NO_TRASH, the person is asked about deleting for good instead, and other failures end in an
 * error toast.
 */
import { ORPCError } from '@orpc/client'
import type { ListedSkill } from '../../../../../main/runtimes/skills/procedures.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { askToDeleteForGood } from '../../../common/files/delete-for-good/ask-to-delete.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { skillTitle } from './skill-words.ts'

/** Moves a skill to the trash, and offers to undo that. `onChange` is called whenever the skills have changed. */
export async function deleteSkill({ id, title }: Pick<ListedSkill, 'id' | 'title'>, onChange: () => void): Promise<void> {
  const name = skillTitle(title)
  const { delete: deleteNamed, putBack } = rpcClient.workspace.skill
  // Calls the same procedure as below, but with `forGood`. It runs from the question, long after
  // this function's own `try` has been left.
  const forGood = async () => {
    await deleteNamed.call({ name: id, forGood: true })
    onChange()
  }
  try {
    const deleted = await deleteNamed.call({ name: id })
    onChange()
    // Without a result there is nothing to hand to `putBack`, so no toast offers an undo. The list
    // was still refreshed above.
    if (!deleted) return
    const { trash } = osConventions()
    const undo = async () => {
      const failed = `Couldn’t bring back “${name}”`
      try {
        // A falsy answer means that nothing was put back, so `onChange` is skipped.
        if (await putBack.call(deleted)) onChange()
        else toast.error(failed, { description: `It’s no longer in the ${trash}, or another skill has taken its place.` })
      } catch (cause) {
        toast.error(failed, { cause })
      }
    }
    toast(`Moved “${name}” to the ${trash}`, { action: { label: 'Undo', onClick: () => void undo() } })
  } catch (cause) {
    if (cause instanceof ORPCError && cause.code === 'NO_TRASH')
      return askToDeleteForGood({ names: [name], reason: cause.message, onDelete: forGood })
    toast.error(`Couldn’t delete “${name}”`, { cause })
  }
}
