/*
 * Creates an app-wide modal's atom, which is null while closed.
 */
import { ostrelModalAtom } from './ostrel-modal.ts'

export const shortcutGuideModalAtom = ostrelModalAtom<{ isOpen: true }>()
