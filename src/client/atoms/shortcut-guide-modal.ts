import { ostrelModalAtom } from './ostrel-modal.ts'

/** The list of the window's keys, while it is open. */
export const shortcutGuideModalAtom = ostrelModalAtom<{ isOpen: true }>()
