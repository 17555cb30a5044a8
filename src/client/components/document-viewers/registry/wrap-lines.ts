import { keptAtom } from '../../../lib/kept-state.ts'

/** Whether text and code break long lines at the view's width, in every file. */
export const wrapLinesAtom = keptAtom<boolean>('view', 'wrap-lines.v1', true)
