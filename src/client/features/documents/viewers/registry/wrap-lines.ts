import { keptAtom } from '../../../../common/base/kept-state.ts'

/** Whether long lines of text and code wrap at the view's width. Applies to every file. */
export const wrapLinesAtom = keptAtom<boolean>('view', 'wrap-lines.v1', true)
