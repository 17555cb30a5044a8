import { ostrelModalAtom } from './ostrel-modal.ts'

/** The state of the list of keyboard shortcuts, while it is open. */
export const shortcutGuideModalAtom = ostrelModalAtom<{ isOpen: true }>()
