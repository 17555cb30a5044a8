import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from '../../modals/ostrel-modal.ts'

type Asked = {
  /** The names of what would be deleted. */
  names: readonly string[]
  /** Why the trash can't take them, as a sentence. Not given if they would be replaced by others. */
  reason?: string
  onDelete: () => Promise<void>
}

/** What the person is asked to delete for good, because no trash can take it. */
export const deleteForGoodAtom = ostrelModalAtom<Asked>()
export const askToDeleteForGood = (asked: Asked): void => getDefaultStore().set(deleteForGoodAtom, asked)
