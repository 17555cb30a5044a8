import { getDefaultStore } from 'jotai'
import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { ostrelModalAtom } from '../../modals/ostrel-modal.ts'
import { isKnownKind } from '../listing/kinds.ts'

type Asked = { name: string; answer: (isChanged: boolean) => void }

/** The file whose name is about to lose its ending. */
export const changedEndingAtom = ostrelModalAtom<Asked>()

/** Asks the person before a new name takes away the ending that says what kind of file it is. Returns whether to rename the file. */
export async function mayRename(from: string, to: string): Promise<boolean> {
  if (extensionOf(from) === extensionOf(to) || !isKnownKind(from)) return true
  const { promise, resolve } = Promise.withResolvers<boolean>()
  getDefaultStore().set(changedEndingAtom, { name: from, answer: resolve })
  return promise
}
