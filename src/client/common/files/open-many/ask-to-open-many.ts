import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from '../../modals/ostrel-modal.ts'

/** So many tabs at once are rarely meant. Hundreds would block the window. */
const ASKED_FROM = 20

type Asked = { count: number; onOpen: () => void }

/** What the person is about to open, if it is a lot. */
export const openManyAtom = ostrelModalAtom<Asked>()

/** Opens several things, each in a tab of its own. If they are many, asks the person first. */
export function openMany(count: number, onOpen: () => void): void {
  if (count < ASKED_FROM) onOpen()
  else getDefaultStore().set(openManyAtom, { count, onOpen })
}
